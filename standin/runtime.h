// COM's interfaces and codes, and the channels, proxies, stub buffers and factories that the library works with.
#pragma once
#include "standin/buffers.h"

constexpr IID IID_IUnknown{0x00000000, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IDispatch{0x00020400, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IPSFactoryBuffer{0xD5F569D0, 0x593B, 0x101A, {0xB5, 0x69, 0x08, 0x00, 0x2B, 0x2D, 0xBF, 0x7A}};

inline bool operator==(const GUID& one, const GUID& other) { return memcmp(&one, &other, sizeof one) == 0; }

enum : HRESULT {
    S_OK = 0,
    S_FALSE = 1,
    E_NOTIMPL = HRESULT(0x80004001),
    E_NOINTERFACE = HRESULT(0x80004002),
    E_OUTOFMEMORY = HRESULT(0x8007000E),
    RPC_E_SERVERFAULT = HRESULT(0x80010105),
    RPC_E_DISCONNECTED = HRESULT(0x80010108),
    DISP_E_NONAMEDARGS = HRESULT(0x80020007),
    DISP_E_BADVARTYPE = HRESULT(0x80020008),
    DISP_E_BADINDEX = HRESULT(0x8002000B),
    CLASS_E_CLASSNOTAVAILABLE = HRESULT(0x80040111),
    REGDB_E_WRITEREGDB = HRESULT(0x80040151),
    REGDB_E_CLASSNOTREG = HRESULT(0x80040154),
    REGDB_E_IIDNOTREG = HRESULT(0x80040155),
    CO_E_OBJNOTCONNECTED = HRESULT(0x800401FD),
    SELFREG_E_CLASS = HRESULT(0x80040201),
    RPC_SERVER_UNAVAILABLE = HRESULT(0x800706BA),
};
constexpr uint32_t RPC_S_PROCNUM_OUT_OF_RANGE = 1745;

// The interfaces below list their operations in the platform's order. Their objects can be passed as IUnknown*.
struct Unknown {
    virtual HRESULT __stdcall QueryInterface(const IID&, void** pointer) = 0;
    virtual uint32_t __stdcall AddRef() = 0;
    virtual uint32_t __stdcall Release() = 0;

    operator IUnknown*() { return reinterpret_cast<IUnknown*>(this); }
};

inline HRESULT QueryInterface(IUnknown* object, const IID& iid, void** pointer) {
    return reinterpret_cast<Unknown*>(object)->QueryInterface(iid, pointer);
}
inline uint32_t AddRef(IUnknown* object) { return reinterpret_cast<Unknown*>(object)->AddRef(); }
inline uint32_t Release(IUnknown* object) { return reinterpret_cast<Unknown*>(object)->Release(); }

// Carries calls. Whatever stands in the message's `Buffer` after SendReceive, also after a failure, is given back
// with FreeBuffer, so a channel that has freed the request itself leaves null there.
struct IRpcChannelBuffer : Unknown {
    virtual HRESULT __stdcall GetBuffer(RPC_MESSAGE*, const IID&) = 0;
    virtual HRESULT __stdcall SendReceive(RPC_MESSAGE*, uint32_t* status) = 0;
    virtual HRESULT __stdcall FreeBuffer(RPC_MESSAGE*) = 0;
    virtual HRESULT __stdcall GetDestCtx(uint32_t* context, void** reserved) = 0;
    virtual HRESULT __stdcall IsConnected() = 0;
};

// A channel that has memory for messages but carries none: what a stub needs, and the base of channels that do.
struct BufferChannel : IRpcChannelBuffer {
    HRESULT __stdcall QueryInterface(const IID&, void** pointer) override {
        *pointer = nullptr;
        return E_NOINTERFACE;
    }
    uint32_t __stdcall AddRef() override { return 1; }
    uint32_t __stdcall Release() override { return 1; }

    HRESULT __stdcall GetBuffer(RPC_MESSAGE* message, const IID& iid) override {
        message->RpcInterfaceInformation = const_cast<IID*>(&iid);
        message->Buffer = NewBuffer(message->BufferLength);
        return message->Buffer ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT __stdcall SendReceive(RPC_MESSAGE*, uint32_t*) override { return CO_E_OBJNOTCONNECTED; }
    HRESULT __stdcall FreeBuffer(RPC_MESSAGE* message) override {
        ::FreeBuffer(message->Buffer);
        message->Buffer = nullptr;
        return S_OK;
    }
    HRESULT __stdcall GetDestCtx(uint32_t* context, void**) override {
        *context = 0;  // another process of this machine
        return S_OK;
    }
    HRESULT __stdcall IsConnected() override { return S_OK; }
};

struct IRpcProxyBuffer : Unknown {
    virtual HRESULT __stdcall Connect(IRpcChannelBuffer*) = 0;
    virtual void __stdcall Disconnect() = 0;
};

// Invoke leaves the request to its caller and the reply in the message. An exception of the server object passes
// through it; every other one becomes its result.
struct IRpcStubBuffer : Unknown {
    virtual HRESULT __stdcall Connect(IUnknown* server) = 0;
    virtual void __stdcall Disconnect() = 0;
    virtual HRESULT __stdcall Invoke(RPC_MESSAGE*, IRpcChannelBuffer*) = 0;
    virtual IRpcStubBuffer* __stdcall IsIIDSupported(const IID&) = 0;
    virtual uint32_t __stdcall CountRefs() = 0;
    virtual HRESULT __stdcall DebugServerQueryInterface(void** server) = 0;
    virtual void __stdcall DebugServerRelease(void* server) = 0;
};

// A proxy without an outer object counts its own references and knows no other interface.
struct IPSFactoryBuffer : Unknown {
    virtual HRESULT __stdcall CreateProxy(IUnknown* outer, const IID&, IRpcProxyBuffer**, void** pointer) = 0;
    virtual HRESULT __stdcall CreateStub(const IID&, IUnknown* server, IRpcStubBuffer**) = 0;
};

struct DISPPARAMS {
    VARIANT* rgvarg;
    int32_t* rgdispidNamedArgs;
    uint32_t cArgs, cNamedArgs;
};

struct IDispatch : Unknown {
    virtual HRESULT __stdcall GetTypeInfoCount(uint32_t* count) = 0;
    virtual HRESULT __stdcall GetTypeInfo(uint32_t index, uint32_t locale, void** typeInfo) = 0;
    virtual HRESULT __stdcall GetIDsOfNames(const IID& reserved, const char16_t** names, uint32_t count,
                                            uint32_t locale, int32_t* ids) = 0;
    virtual HRESULT __stdcall Invoke(int32_t id, const IID& reserved, uint32_t locale, uint16_t flags, DISPPARAMS*,
                                     VARIANT* result, void* exception, uint32_t* badArgument) = 0;
};

// The automation library's proxies for operations 3 to 6, which complete the library's tables, and its own factory.
extern const void* const dispatchProxies[4];
HRESULT GetDispatchFactory(IPSFactoryBuffer**);

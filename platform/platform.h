// The part of the platform that the library relies on: its types, records and operations on 32-bit Windows.
#pragma once
#include <stddef.h>
#include <stdint.h>

#ifdef _WIN32
// For what is only called: it saves a jump. An address that stands in a table can't have it, or code would run at load.
#define IMPORTED __declspec(dllimport)
#else
#define IMPORTED
// Compilers for other systems lack this keyword. The convention must hold on both sides of a call:
// the callee removes the arguments, so a caller that expects otherwise is left with a wrong stack
// pointer.
#define __stdcall __attribute__((stdcall))
#endif

using HRESULT = int32_t;

// The fields add up to 16 bytes without gaps, 4 + 2 + 2 + 8, so comparing bytes compares
// identifiers.
struct GUID {
    uint32_t Data1;
    uint16_t Data2, Data3;
    uint8_t Data4[8];
};
using IID = GUID;
using CLSID = GUID;

using BSTR = char16_t*;

// The four 16-bit fields take 8 bytes, so the value begins at offset 8. The attribute holds the
// union to an alignment of 4, whatever alignment the compiler gives a 64-bit integer.
struct VARIANT {
    uint16_t vt, wReserved1, wReserved2, wReserved3;
    union {
        int32_t lVal;
        void* byref;
        uint64_t value;
    } __attribute__((packed, aligned(4)));
};
static_assert(sizeof(VARIANT) == 16);

// An object of any interface: its first field leads to the table of its operations.
struct IUnknown {
    // The entries have no type, so a caller casts one to its exact signature, with __stdcall and
    // the object itself as the first argument.
    void* const* lpVtbl;
};

// Several unrelated sets of numbers share this enumeration, and values repeat between them:
// STUB_CALL_SERVER and DLL_PROCESS_ATTACH are both 1. A value has meaning only beside the field or
// parameter of its own set.
enum : uint32_t {
    RPC_X_NULL_REF_POINTER = 1780,
    RPC_X_BAD_STUB_DATA = 1783,
    NDR_LOCAL_DATA_REPRESENTATION = 0x10,
    // A stub stores these through its `phase` pointer, the first before it calls the server and
    // the second before it writes the results, so that the runtime can tell where an exception
    // arose.
    STUB_CALL_SERVER = 1,
    STUB_MARSHAL = 2,
    PROXY_SENDRECEIVE = 3,
    DLL_PROCESS_ATTACH = 1,
};

// ---- Messages

struct RPC_MESSAGE {
    void* Handle;
    uint32_t DataRepresentation;
    // The start of the message's bytes. The stub message has a Buffer of its own that moves while
    // values are read and written.
    uint8_t* Buffer;
    uint32_t BufferLength;
    // The position in the interface's table, where the operations of IUnknown take 0 to 2, so an
    // interface's own begin at 3.
    uint32_t ProcNum;
    void* TransferSyntax;
    void* RpcInterfaceInformation;
    void* ReservedForRuntime;
    void* ManagerEpv;
    void* ImportContext;
    uint32_t RpcFlags;
};
// Eleven fields of 4 bytes. With 8-byte pointers this fails, so a 64-bit build stops here instead
// of using wrong layouts.
static_assert(sizeof(RPC_MESSAGE) == 44);

struct MIDL_STUB_DESC;
struct IRpcChannelBuffer;

// The runtime writes all 220 bytes, so the fields that nobody here names keep their room.
struct MIDL_STUB_MESSAGE {
    RPC_MESSAGE* RpcMsg;
    // The place of the next value: each routine that reads or writes aligns it, uses it and leaves
    // it behind its value. Values must therefore be handled in the order of the format.
    uint8_t* Buffer;
    uint8_t* BufferStart;
    uint8_t* BufferEnd;
    uint8_t* BufferMark;
    // The size gathered before the buffer exists. The buffer is requested with this length, so
    // sizing must cover everything that is written later.
    uint32_t BufferLength;
    uint32_t MemorySize;
    uint8_t* Memory;
    uint8_t IsClient;
    uint32_t ReuseBuffer;
    // Reserved fields are named after their offsets: this one begins at 40 and has 8 * 4 bytes,
    // which brings pfnAllocate to 72.
    uint32_t Reserved40[8];
    void* (__stdcall* pfnAllocate)(size_t);
    void (__stdcall* pfnFree)(void*);
    uint32_t Reserved80[4];
    const MIDL_STUB_DESC* StubDesc;
    uint32_t Reserved100[4];
    // User-marshal routines receive the address of this field as their flags, and the automation
    // code goes back from it to the whole message. Its offset is thus part of how they work.
    uint32_t dwDestContext;
    uint32_t Reserved120[3];
    IRpcChannelBuffer* pRpcChannelBuffer;
    uint32_t Reserved136[5];
    uint32_t dwStubPhase;
    uint32_t Reserved160[15];
};
static_assert(sizeof(MIDL_STUB_MESSAGE) == 220);
// The total alone would not notice two fields exchanged or one gap grown at another's cost, so
// fields behind the reserved gaps are checked one by one.
static_assert(offsetof(MIDL_STUB_MESSAGE, pfnAllocate) == 72);
static_assert(offsetof(MIDL_STUB_MESSAGE, StubDesc) == 96);
static_assert(offsetof(MIDL_STUB_MESSAGE, dwDestContext) == 116);
static_assert(offsetof(MIDL_STUB_MESSAGE, pRpcChannelBuffer) == 132);
static_assert(offsetof(MIDL_STUB_MESSAGE, dwStubPhase) == 156);

// ---- Descriptions that the NDR engine reads

struct USER_MARSHAL_ROUTINE_QUADRUPLE {
    // Takes the size so far and returns it with the value added, since the padding before a value
    // depends on where it begins.
    uint32_t (__stdcall* pfnBufferSize)(uint32_t* flags, uint32_t size, void* value);
    uint8_t* (__stdcall* pfnMarshall)(uint32_t* flags, uint8_t* buffer, void* value);
    // Like pfnMarshall, returns the place behind the value, from which the engine goes on.
    uint8_t* (__stdcall* pfnUnmarshall)(uint32_t* flags, uint8_t* buffer, void* value);
    void (__stdcall* pfnFree)(uint32_t* flags, void* value);
};

struct MIDL_STUB_DESC {
    void* RpcInterfaceInformation;
    void* (__stdcall* pfnAllocate)(size_t);
    void (__stdcall* pfnFree)(void*);
    void* IMPLICIT_HANDLE_INFO;
    const void* apfnNdrRundownRoutines;
    const void* aGenericBindingRoutinePairs;
    const void* apfnExprEval;
    const void* aXmitQuintuple;
    // Type descriptions are named by their offsets from here, so inserting a byte moves every
    // description behind it and the offsets must follow.
    const uint8_t* pFormatTypes;
    int32_t fCheckBounds;
    uint32_t Version;
    void* pMallocFreeStruct;
    int32_t MIDLVersion;
    const void* CommFaultOffsets;
    // A user-marshal type's format holds an index into this table, so the order of the entries has
    // to agree with the format string.
    const USER_MARSHAL_ROUTINE_QUADRUPLE* aUserMarshalQuadruple;
    const void* NotifyRoutineTable;
    uintptr_t mFlags;
    const void* CsRoutineTables;
    void* ProxyServerInfo;
    const void* pExprInfo;
};
static_assert(sizeof(MIDL_STUB_DESC) == 80);

struct MIDL_SERVER_INFO {
    const MIDL_STUB_DESC* pStubDesc;
    const void* DispatchTable;
    const uint8_t* ProcString;
    // Indexed by the procedure's number, it gives where that procedure's description begins in
    // ProcString. The offsets have 16 bits, so a description can't begin beyond 65535.
    const uint16_t* FmtStringOffset;
    const void* ThunkTable;
    const void* pTransferSyntax;
    uintptr_t nCount;
    const void* pSyntaxInfo;
};
static_assert(sizeof(MIDL_SERVER_INFO) == 32);

// ---- Interface tables and the factory

struct IRpcStubBuffer;

// lpVtbl leads to the Vtbl member inside a CInterfaceStubVtbl, not to its start. The runtime finds
// the interface's description in the 16 bytes before that address.
struct CStdStubBuffer {
    const void* lpVtbl;
    int32_t RefCount;
    IUnknown* pvServerObject;
    const void* pCallFactoryVtbl;
    const IID* pAsyncIID;
    void* pPSFactory;
};
static_assert(sizeof(CStdStubBuffer) == 24);

using PRPC_STUB_FUNCTION = void (__stdcall*)(IRpcStubBuffer*, IRpcChannelBuffer*, RPC_MESSAGE*, uint32_t* phase);

// The order is a binary contract: callers pick an operation by its position, so an entry moved or
// inserted makes them call another one.
struct IRpcStubBufferVtbl {
    HRESULT (__stdcall* QueryInterface)(IRpcStubBuffer*, const IID*, void**);
    uint32_t (__stdcall* AddRef)(IRpcStubBuffer*);
    uint32_t (__stdcall* Release)(IRpcStubBuffer*);
    HRESULT (__stdcall* Connect)(IRpcStubBuffer*, IUnknown*);
    void (__stdcall* Disconnect)(IRpcStubBuffer*);
    HRESULT (__stdcall* Invoke)(IRpcStubBuffer*, RPC_MESSAGE*, IRpcChannelBuffer*);
    IRpcStubBuffer* (__stdcall* IsIIDSupported)(IRpcStubBuffer*, const IID*);
    uint32_t (__stdcall* CountRefs)(IRpcStubBuffer*);
    HRESULT (__stdcall* DebugServerQueryInterface)(IRpcStubBuffer*, void**);
    void (__stdcall* DebugServerRelease)(IRpcStubBuffer*, void*);
};

struct CInterfaceStubVtbl {
    const IID* piid;
    const MIDL_SERVER_INFO* pServerInfo;
    // The bound for a message's ProcNum. It includes the three operations of IUnknown, as the
    // numbers do.
    uint32_t DispatchTableCount;
    const PRPC_STUB_FUNCTION* pDispatchTable;
    IRpcStubBufferVtbl Vtbl;
};
// Four fields of description make 16 bytes and ten operations make 40.
static_assert(sizeof(CInterfaceStubVtbl) == 56);

// The number of operations differs between interfaces, so the array has no length and objects of
// this type can't stand in an array themselves. A proxy points at Vtbl, behind the identifier.
struct CInterfaceProxyVtbl {
    const IID* piid;
    const void* Vtbl[];
};

// The lists run in parallel: one index, found by pIIDLookupRtn, picks the proxy table, the stub
// table and the name of the same interface.
struct ProxyFileInfo {
    const CInterfaceProxyVtbl* const* pProxyVtblList;
    const CInterfaceStubVtbl* const* pStubVtblList;
    const char* const* pNamesArray;
    const IID* const* pDelegatedIIDs;
    int32_t (__stdcall* pIIDLookupRtn)(const IID*, int32_t* index);
    uint16_t TableSize;
    uint16_t TableVersion;
    const void* pAsyncIIDLookup;
    uintptr_t Filler2, Filler3, Filler4;
};
static_assert(sizeof(ProxyFileInfo) == 40);

// A library has one of these, which changes at run time, and passes it to the class-object,
// unloading and stub-release routines. They must share it for their counting to agree.
struct CStdPSFactoryBuffer {
    const void* lpVtbl;
    int32_t RefCount;
    const ProxyFileInfo* const* pProxyFileList;
    int32_t Filler1;
};
static_assert(sizeof(CStdPSFactoryBuffer) == 16);

// ---- Operations

extern "C" {
// The first step of a call. Then come sizing, NdrProxyGetBuffer, marshalling, NdrProxySendReceive,
// unmarshalling and, after failures too, NdrProxyFreeBuffer.
IMPORTED void __stdcall NdrProxyInitialize(void* proxy, RPC_MESSAGE*, MIDL_STUB_MESSAGE*, const MIDL_STUB_DESC*,
                                           uint32_t operation);
IMPORTED void __stdcall NdrProxyGetBuffer(void* proxy, MIDL_STUB_MESSAGE*);
// Afterwards the message's buffer is the reply, so pointers into the request no longer serve.
IMPORTED void __stdcall NdrProxySendReceive(void* proxy, MIDL_STUB_MESSAGE*);
IMPORTED void __stdcall NdrProxyFreeBuffer(void* proxy, MIDL_STUB_MESSAGE*);
IMPORTED HRESULT __stdcall NdrProxyErrorHandler(uint32_t code);
IMPORTED void __stdcall NdrStubInitialize(RPC_MESSAGE*, MIDL_STUB_MESSAGE*, const MIDL_STUB_DESC*, IRpcChannelBuffer*);
IMPORTED void __stdcall NdrStubGetBuffer(IRpcStubBuffer*, IRpcChannelBuffer*, MIDL_STUB_MESSAGE*);
void __stdcall NdrStubForwardingFunction(IRpcStubBuffer*, IRpcChannelBuffer*, RPC_MESSAGE*, uint32_t* phase);
// Needed before the parameters are read when the sender's data representation differs from the
// local one; it converts them in place.
IMPORTED void __stdcall NdrConvert(MIDL_STUB_MESSAGE*, const uint8_t* procedureFormat);
// Since it doesn't return, a function that ends in this call needs no result there.
[[noreturn]] IMPORTED void __stdcall RpcRaiseException(uint32_t code);
// Memory from this goes back through NdrOleFree, not through the C library's free.
void* __stdcall NdrOleAllocate(size_t);
void __stdcall NdrOleFree(void*);

// `value` is the value's address, or the pointer itself where the format describes a pointer;
// unmarshalling takes the address of either.
void __stdcall NdrUserMarshalBufferSize(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrUserMarshalMarshall(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrUserMarshalUnmarshall(MIDL_STUB_MESSAGE*, void** value, const uint8_t* format,
                                            uint8_t mustAllocate);
void __stdcall NdrUserMarshalFree(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
void __stdcall NdrPointerBufferSize(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrPointerMarshall(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrPointerUnmarshall(MIDL_STUB_MESSAGE*, void** value, const uint8_t* format, uint8_t mustAllocate);
void __stdcall NdrPointerFree(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
void __stdcall NdrInterfacePointerBufferSize(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrInterfacePointerMarshall(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
uint8_t* __stdcall NdrInterfacePointerUnmarshall(MIDL_STUB_MESSAGE*, void** value, const uint8_t* format,
                                                 uint8_t mustAllocate);
void __stdcall NdrInterfacePointerFree(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
// Takes the format character itself, because a base type needs no entry in the format string.
IMPORTED void __stdcall NdrSimpleTypeMarshall(MIDL_STUB_MESSAGE*, void* value, uint8_t formatCharacter);
IMPORTED void __stdcall NdrSimpleTypeUnmarshall(MIDL_STUB_MESSAGE*, void* value, uint8_t formatCharacter);
// After a failed call it leaves the output parameters cleared, so that the caller doesn't take
// remains for results.
IMPORTED void __stdcall NdrClearOutParameters(MIDL_STUB_MESSAGE*, const uint8_t* format, void* value);

HRESULT __stdcall IUnknown_QueryInterface_Proxy(void* proxy, const IID*, void**);
uint32_t __stdcall IUnknown_AddRef_Proxy(void* proxy);
uint32_t __stdcall IUnknown_Release_Proxy(void* proxy);

HRESULT __stdcall CStdStubBuffer_QueryInterface(IRpcStubBuffer*, const IID*, void**);
uint32_t __stdcall CStdStubBuffer_AddRef(IRpcStubBuffer*);
HRESULT __stdcall CStdStubBuffer_Connect(IRpcStubBuffer*, IUnknown* server);
void __stdcall CStdStubBuffer_Disconnect(IRpcStubBuffer*);
HRESULT __stdcall CStdStubBuffer_Invoke(IRpcStubBuffer*, RPC_MESSAGE*, IRpcChannelBuffer*);
IRpcStubBuffer* __stdcall CStdStubBuffer_IsIIDSupported(IRpcStubBuffer*, const IID*);
uint32_t __stdcall CStdStubBuffer_CountRefs(IRpcStubBuffer*);
HRESULT __stdcall CStdStubBuffer_DebugServerQueryInterface(IRpcStubBuffer*, void**);
void __stdcall CStdStubBuffer_DebugServerRelease(IRpcStubBuffer*, void*);
// The factory parameter keeps this and the next routine out of a stub table directly, as Release
// there takes only the stub. A library needs a function of its own that adds its factory.
uint32_t __stdcall NdrCStdStubBuffer_Release(IRpcStubBuffer*, CStdPSFactoryBuffer*);
uint32_t __stdcall NdrCStdStubBuffer2_Release(IRpcStubBuffer*, CStdPSFactoryBuffer*);

HRESULT __stdcall NdrDllGetClassObject(const CLSID*, const IID*, void**, const ProxyFileInfo* const*,
                                       const CLSID* factory, CStdPSFactoryBuffer*);
HRESULT __stdcall NdrDllCanUnloadNow(CStdPSFactoryBuffer*);
HRESULT __stdcall NdrDllRegisterProxy(void* module, const ProxyFileInfo* const*, const CLSID* factory);
HRESULT __stdcall NdrDllUnregisterProxy(void* module, const ProxyFileInfo* const*, const CLSID* factory);

// Each group of four has the signatures of USER_MARSHAL_ROUTINE_QUADRUPLE, in the order of its
// fields.
uint32_t __stdcall BSTR_UserSize(uint32_t* flags, uint32_t size, void* value);
uint8_t* __stdcall BSTR_UserMarshal(uint32_t* flags, uint8_t* buffer, void* value);
uint8_t* __stdcall BSTR_UserUnmarshal(uint32_t* flags, uint8_t* buffer, void* value);
void __stdcall BSTR_UserFree(uint32_t* flags, void* value);
uint32_t __stdcall VARIANT_UserSize(uint32_t* flags, uint32_t size, void* value);
uint8_t* __stdcall VARIANT_UserMarshal(uint32_t* flags, uint8_t* buffer, void* value);
uint8_t* __stdcall VARIANT_UserUnmarshal(uint32_t* flags, uint8_t* buffer, void* value);
void __stdcall VARIANT_UserFree(uint32_t* flags, void* value);
uint32_t __stdcall LPSAFEARRAY_UserSize(uint32_t* flags, uint32_t size, void* value);
uint8_t* __stdcall LPSAFEARRAY_UserMarshal(uint32_t* flags, uint8_t* buffer, void* value);
uint8_t* __stdcall LPSAFEARRAY_UserUnmarshal(uint32_t* flags, uint8_t* buffer, void* value);
void __stdcall LPSAFEARRAY_UserFree(uint32_t* flags, void* value);

int32_t __stdcall DisableThreadLibraryCalls(void* module);
}

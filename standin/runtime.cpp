// The RPC runtime: the proxy/stub factory, interface proxies, stub buffers and the messages of each call.
#include "standin/runtime.h"
#include "standin/counts.h"

#include <atomic>
#include <iterator>
#include <mutex>
#include <utility>

namespace {

constexpr IID IID_IRpcProxyBuffer{0xD5F56A34, 0x593B, 0x101A, {0xB5, 0x69, 0x08, 0x00, 0x2B, 0x2D, 0xBF, 0x7A}};
constexpr IID IID_IRpcStubBuffer{0xD5F56AFC, 0x593B, 0x101A, {0xB5, 0x69, 0x08, 0x00, 0x2B, 0x2D, 0xBF, 0x7A}};

int32_t Count(int32_t& references, int32_t change) { return std::atomic_ref(references) += change; }

// ---- Interface proxies

struct InterfaceProxy;

// What a client's interface pointer points at.
struct ProxyPointer {
    const void* const* operations;
    InterfaceProxy* proxy;
};

struct InterfaceProxy final : IRpcProxyBuffer {
    ProxyPointer pointer;
    const IID& iid;
    IUnknown* outer;
    CStdPSFactoryBuffer* factory;
    IRpcChannelBuffer* channel = nullptr;
    int32_t references = 1;

    InterfaceProxy(const CInterfaceProxyVtbl& table, IUnknown* outer, CStdPSFactoryBuffer* factory)
        : pointer{table.Vtbl, this}, iid(*table.piid), outer(outer ? outer : *this), factory(factory) {
        Count(factory->RefCount, 1);
        counts.proxies++;
    }

    ~InterfaceProxy() {
        Disconnect();
        counts.proxies--;
        Count(factory->RefCount, -1);
    }

    HRESULT __stdcall QueryInterface(const IID& wanted, void** result) override {
        bool isOwn = wanted == IID_IUnknown || wanted == IID_IRpcProxyBuffer;
        *result = isOwn ? this : wanted == iid ? static_cast<void*>(&pointer) : nullptr;
        if (!*result) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }

    uint32_t __stdcall AddRef() override { return Count(references, 1); }

    uint32_t __stdcall Release() override {
        uint32_t left = Count(references, -1);
        if (left == 0) delete this;
        return left;
    }

    HRESULT __stdcall Connect(IRpcChannelBuffer* newChannel) override {
        newChannel->AddRef();
        Disconnect();
        channel = newChannel;
        return S_OK;
    }

    void __stdcall Disconnect() override {
        if (channel) channel->Release();
        channel = nullptr;
    }
};

InterfaceProxy& ProxyOf(void* clientPointer) { return *static_cast<ProxyPointer*>(clientPointer)->proxy; }

// ---- Stub buffers

struct StubBuffer : CStdStubBuffer {
    bool holdsBase;  // on Windows a delegating one holds the stub of its base, and is laid out differently
};

StubBuffer& RecordOf(IRpcStubBuffer* stub) { return *reinterpret_cast<StubBuffer*>(stub); }

uint32_t ReleaseStub(IRpcStubBuffer* stub, CStdPSFactoryBuffer* factory) {
    Demand(factory == RecordOf(stub).pPSFactory, "a stub buffer is released with the factory object that made it");
    uint32_t left = Count(RecordOf(stub).RefCount, -1);
    if (left > 0) return left;
    stub->Disconnect();
    delete &RecordOf(stub);
    counts.stubs--;
    Count(factory->RefCount, -1);
    return 0;
}

const CInterfaceStubVtbl& TableOf(IRpcStubBuffer* stub) {
    auto operations = static_cast<const uint8_t*>(RecordOf(stub).lpVtbl);
    return *reinterpret_cast<const CInterfaceStubVtbl*>(operations - offsetof(CInterfaceStubVtbl, Vtbl));
}

// In the order of IRpcStubBufferVtbl. Release is always the library's own, as it knows the factory object.
const void* const stubOperations[] = {
    reinterpret_cast<void*>(CStdStubBuffer_QueryInterface),
    reinterpret_cast<void*>(CStdStubBuffer_AddRef),
    nullptr,
    reinterpret_cast<void*>(CStdStubBuffer_Connect),
    reinterpret_cast<void*>(CStdStubBuffer_Disconnect),
    reinterpret_cast<void*>(CStdStubBuffer_Invoke),
    reinterpret_cast<void*>(CStdStubBuffer_IsIIDSupported),
    reinterpret_cast<void*>(CStdStubBuffer_CountRefs),
    reinterpret_cast<void*>(CStdStubBuffer_DebugServerQueryInterface),
    reinterpret_cast<void*>(CStdStubBuffer_DebugServerRelease),
};
static_assert(sizeof stubOperations == sizeof(IRpcStubBufferVtbl));

// ---- The factory

struct Interface {
    const CInterfaceProxyVtbl* proxy;
    const CInterfaceStubVtbl* stub;
    bool isDelegating;
};

bool FindInterface(const ProxyFileInfo* const* files, const IID& iid, Interface* found) {
    for (; *files; files++) {
        int32_t index;
        if (!CallLibrary((*files)->pIIDLookupRtn, &iid, &index)) continue;
        *found = {(*files)->pProxyVtblList[index], (*files)->pStubVtblList[index], !!(*files)->pDelegatedIIDs[index]};
        return true;
    }
    return false;
}

// Lies over the record that the library keeps for it.
struct Factory final : IPSFactoryBuffer {
    CStdPSFactoryBuffer* Record() { return reinterpret_cast<CStdPSFactoryBuffer*>(this); }

    HRESULT __stdcall QueryInterface(const IID& iid, void** result) override {
        bool isOwn = iid == IID_IUnknown || iid == IID_IPSFactoryBuffer;
        *result = isOwn ? this : nullptr;
        if (!isOwn) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }

    uint32_t __stdcall AddRef() override { return Count(Record()->RefCount, 1); }
    uint32_t __stdcall Release() override { return Count(Record()->RefCount, -1); }

    HRESULT __stdcall CreateProxy(IUnknown* outer, const IID& iid, IRpcProxyBuffer** proxy, void** pointer) override {
        *proxy = nullptr;
        *pointer = nullptr;
        Interface tables;
        if (!FindInterface(Record()->pProxyFileList, iid, &tables)) return E_NOINTERFACE;
        auto created = new InterfaceProxy(*tables.proxy, outer, Record());
        ::AddRef(created->outer);
        *proxy = created;
        *pointer = &created->pointer;
        return S_OK;
    }

    HRESULT __stdcall CreateStub(const IID& iid, IUnknown* server, IRpcStubBuffer** stub) override {
        *stub = nullptr;
        Interface tables;
        if (!FindInterface(Record()->pProxyFileList, iid, &tables)) return E_NOINTERFACE;
        auto record = new StubBuffer{{&tables.stub->Vtbl, 1, nullptr, nullptr, nullptr, this}, tables.isDelegating};
        AddRef();
        counts.stubs++;
        auto created = reinterpret_cast<IRpcStubBuffer*>(record);
        HRESULT result = server ? created->Connect(server) : S_OK;
        if (result < 0) {
            created->Release();
        } else {
            *stub = created;
        }
        return result;
    }
};

void FillEmpty(const void* table, const void* const* operations, size_t count) {
    auto slots = static_cast<const void**>(const_cast<void*>(table));
    for (size_t i = 0; i < count; i++) {
        if (!slots[i]) slots[i] = operations[i];
    }
}

void CompleteDelegatingTables(const ProxyFileInfo& file) {
    for (int i = 0; i < file.TableSize; i++) {
        if (!file.pDelegatedIIDs[i]) continue;
        FillEmpty(file.pProxyVtblList[i]->Vtbl + 3, dispatchProxies, 4);
        FillEmpty(&file.pStubVtblList[i]->Vtbl, stubOperations, std::size(stubOperations));
    }
}

void PrepareFactory(CStdPSFactoryBuffer* record, const ProxyFileInfo* const* files) {
    static std::mutex preparing;
    std::lock_guard lock(preparing);
    if (record->lpVtbl) return;
    for (auto file = files; *file; file++) CompleteDelegatingTables(**file);
    record->pProxyFileList = files;
    new (record) Factory;
}

// ---- Messages

void PrepareStubMessage(MIDL_STUB_MESSAGE* stub, RPC_MESSAGE* message, const MIDL_STUB_DESC* descriptor,
                        IRpcChannelBuffer* channel) {
    *stub = {};
    stub->RpcMsg = message;
    stub->StubDesc = descriptor;
    stub->pfnAllocate = descriptor->pfnAllocate;
    stub->pfnFree = descriptor->pfnFree;
    stub->pRpcChannelBuffer = channel;
    RaiseFailure(channel->GetDestCtx(&stub->dwDestContext, nullptr));
}

IRpcChannelBuffer* ChannelOf(void* proxy, MIDL_STUB_MESSAGE* stub) {
    Demand(proxy == stub->RpcMsg->Handle, "every step of a call names the proxy that began it");
    return stub->pRpcChannelBuffer;
}

}  // namespace

extern "C" {

// ---- What the library's exports hand on

HRESULT __stdcall NdrDllGetClassObject(const CLSID* wanted, const IID* iid, void** object,
                                       const ProxyFileInfo* const* files, const CLSID* clsid,
                                       CStdPSFactoryBuffer* factory) {
    *object = nullptr;
    if (!clsid || *wanted != *clsid) return CLASS_E_CLASSNOTAVAILABLE;
    PrepareFactory(factory, files);
    return reinterpret_cast<Factory*>(factory)->QueryInterface(*iid, object);
}

HRESULT __stdcall NdrDllCanUnloadNow(CStdPSFactoryBuffer* factory) {
    return Count(factory->RefCount, 0) == 0 ? S_OK : S_FALSE;
}

// ---- Operations of every proxy

HRESULT __stdcall IUnknown_QueryInterface_Proxy(void* proxy, const IID* iid, void** result) {
    return QueryInterface(ProxyOf(proxy).outer, *iid, result);
}

uint32_t __stdcall IUnknown_AddRef_Proxy(void* proxy) { return AddRef(ProxyOf(proxy).outer); }

uint32_t __stdcall IUnknown_Release_Proxy(void* proxy) { return Release(ProxyOf(proxy).outer); }

// ---- Operations of stub buffers, in the plain tables and completed in the delegating ones

HRESULT __stdcall CStdStubBuffer_QueryInterface(IRpcStubBuffer* stub, const IID* iid, void** result) {
    bool isOwn = *iid == IID_IUnknown || *iid == IID_IRpcStubBuffer;
    *result = isOwn ? stub : nullptr;
    if (!isOwn) return E_NOINTERFACE;
    stub->AddRef();
    return S_OK;
}

uint32_t __stdcall CStdStubBuffer_AddRef(IRpcStubBuffer* stub) { return Count(RecordOf(stub).RefCount, 1); }

uint32_t __stdcall NdrCStdStubBuffer_Release(IRpcStubBuffer* stub, CStdPSFactoryBuffer* factory) {
    Demand(!RecordOf(stub).holdsBase, "only NdrCStdStubBuffer2_Release gives back the base of a delegating stub");
    return ReleaseStub(stub, factory);
}

uint32_t __stdcall NdrCStdStubBuffer2_Release(IRpcStubBuffer* stub, CStdPSFactoryBuffer* factory) {
    Demand(RecordOf(stub).holdsBase, "a plain stub has no base for NdrCStdStubBuffer2_Release to give back");
    return ReleaseStub(stub, factory);
}

HRESULT __stdcall CStdStubBuffer_Connect(IRpcStubBuffer* stub, IUnknown* server) {
    void* object;
    HRESULT result = QueryInterface(server, *TableOf(stub).piid, &object);
    if (result < 0) return result;
    stub->Disconnect();
    RecordOf(stub).pvServerObject = static_cast<IUnknown*>(object);
    return S_OK;
}

void __stdcall CStdStubBuffer_Disconnect(IRpcStubBuffer* stub) {
    IUnknown* server = std::exchange(RecordOf(stub).pvServerObject, nullptr);
    if (server) Release(server);
}

HRESULT __stdcall CStdStubBuffer_Invoke(IRpcStubBuffer* stub, RPC_MESSAGE* message, IRpcChannelBuffer* channel) {
    const CInterfaceStubVtbl& table = TableOf(stub);
    if (!RecordOf(stub).pvServerObject) return CO_E_OBJNOTCONNECTED;
    if (message->ProcNum < 3 || message->ProcNum >= table.DispatchTableCount) {
        return NdrProxyErrorHandler(RPC_S_PROCNUM_OUT_OF_RANGE);
    }
    RPC_MESSAGE request = *message;
    uint32_t phase = 0;
    uint32_t code = Guarded([&] {
        CallLibrary(table.pDispatchTable[request.ProcNum], stub, channel, message, &phase);
        Demand(phase == STUB_MARSHAL, "a stub tells when the object has returned");
    });
    if (code == 0) return S_OK;

    if (message->Buffer && message->Buffer != request.Buffer) channel->FreeBuffer(message);
    *message = request;
    if (phase == STUB_CALL_SERVER) Raise(code);
    return NdrProxyErrorHandler(code);
}

IRpcStubBuffer* __stdcall CStdStubBuffer_IsIIDSupported(IRpcStubBuffer* stub, const IID* iid) {
    return *iid == *TableOf(stub).piid ? stub : nullptr;
}

uint32_t __stdcall CStdStubBuffer_CountRefs(IRpcStubBuffer* stub) { return RecordOf(stub).pvServerObject ? 1 : 0; }

HRESULT __stdcall CStdStubBuffer_DebugServerQueryInterface(IRpcStubBuffer* stub, void** server) {
    *server = RecordOf(stub).pvServerObject;
    return *server ? S_OK : CO_E_OBJNOTCONNECTED;
}

void __stdcall CStdStubBuffer_DebugServerRelease(IRpcStubBuffer*, void*) {}

// ---- A call's messages, on the client's side

void __stdcall NdrProxyInitialize(void* proxy, RPC_MESSAGE* message, MIDL_STUB_MESSAGE* stub,
                                  const MIDL_STUB_DESC* descriptor, uint32_t operation) {
    if (!ProxyOf(proxy).channel) Raise(CO_E_OBJNOTCONNECTED);  // before either record is filled
    *message = {};
    message->Handle = proxy;
    message->DataRepresentation = NDR_LOCAL_DATA_REPRESENTATION;
    message->ProcNum = operation;
    PrepareStubMessage(stub, message, descriptor, ProxyOf(proxy).channel);
    stub->IsClient = 1;
}

void __stdcall NdrProxyGetBuffer(void* proxy, MIDL_STUB_MESSAGE* stub) {
    stub->RpcMsg->BufferLength = stub->BufferLength;
    RaiseFailure(ChannelOf(proxy, stub)->GetBuffer(stub->RpcMsg, ProxyOf(proxy).iid));
    stub->Buffer = stub->RpcMsg->Buffer;
}

// BufferStart and BufferEnd are the proxy's to set.
void __stdcall NdrProxySendReceive(void* proxy, MIDL_STUB_MESSAGE* stub) {
    stub->RpcMsg->BufferLength = stub->Buffer - stub->RpcMsg->Buffer;
    uint32_t status = 0;
    stub->dwStubPhase = PROXY_SENDRECEIVE;
    HRESULT result = ChannelOf(proxy, stub)->SendReceive(stub->RpcMsg, &status);
    stub->dwStubPhase = 0;
    RaiseFailure(result);
    stub->Buffer = stub->RpcMsg->Buffer;
}

void __stdcall NdrProxyFreeBuffer(void* proxy, MIDL_STUB_MESSAGE* stub) {
    if (!stub->RpcMsg->Buffer) return;
    ChannelOf(proxy, stub)->FreeBuffer(stub->RpcMsg);
    stub->RpcMsg->Buffer = nullptr;
}

HRESULT __stdcall NdrProxyErrorHandler(uint32_t code) {
    constexpr uint32_t failure = 0x80000000, rpcFailure = 0x80070000;
    return code & failure ? code : rpcFailure | (code & 0xFFFF);
}

// ---- On the server's side

void __stdcall NdrStubInitialize(RPC_MESSAGE* message, MIDL_STUB_MESSAGE* stub, const MIDL_STUB_DESC* descriptor,
                                 IRpcChannelBuffer* channel) {
    PrepareStubMessage(stub, message, descriptor, channel);
    stub->Buffer = message->Buffer;
    SetBounds(stub);
}

// The request stays where it is: the values that the server object was given may still point into it.
void __stdcall NdrStubGetBuffer(IRpcStubBuffer* self, IRpcChannelBuffer* channel, MIDL_STUB_MESSAGE* stub) {
    stub->RpcMsg->BufferLength = stub->BufferLength;
    stub->RpcMsg->DataRepresentation = NDR_LOCAL_DATA_REPRESENTATION;
    RaiseFailure(channel->GetBuffer(stub->RpcMsg, *TableOf(self).piid));
    stub->Buffer = stub->RpcMsg->Buffer;
}

}  // extern "C"

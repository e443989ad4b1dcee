// The automation library's proxy and stub of IDispatch: calling an object by name or number, without type information.
#include "standin/automation.h"
#include "standin/format.h"
#include "standin/runtime.h"

#include <algorithm>

namespace {

enum : uint32_t { GetIDsOfNamesNumber = 5, InvokeNumber = 6 };
constexpr IID noIid{};

// Either message holds the names, arguments, numbers or result as one variant, which the NDR engine writes and reads.
constexpr uint8_t variantEntry[] = {FC_USER_MARSHAL, 0, 0, 0, sizeof(VARIANT), 0};
constexpr USER_MARSHAL_ROUTINE_QUADRUPLE variantRoutines{VARIANT_UserSize, VARIANT_UserMarshal, VARIANT_UserUnmarshal,
                                                         VARIANT_UserFree};
constexpr MIDL_STUB_DESC descriptor = [] {
    MIDL_STUB_DESC made = {};
    made.pfnAllocate = NdrOleAllocate;
    made.pfnFree = NdrOleFree;
    made.aUserMarshalQuadruple = &variantRoutines;
    return made;
}();

// What a request begins with.
struct Numbers {
    int32_t id;
    uint32_t locale, flags;
};

void ReadVariant(MIDL_STUB_MESSAGE* message, VARIANT* variant) {
    void* place = variant;
    NdrUserMarshalUnmarshall(message, &place, variantEntry, 0);
}

void RequireLocalRepresentation(const RPC_MESSAGE* message) {
    if ((message->DataRepresentation & 0xFFFF) != NDR_LOCAL_DATA_REPRESENTATION) Raise(RPC_X_BAD_STUB_DATA);
}

// ---- The client's side

// Takes over what is sent.
HRESULT CallServer(void* proxy, uint32_t operation, const Numbers& numbers, VARIANT sent, VARIANT* returned) {
    RPC_MESSAGE message;
    MIDL_STUB_MESSAGE stub = {};
    HRESULT result;
    uint32_t code = Guarded([&] {
        NdrProxyInitialize(proxy, &message, &stub, &descriptor, operation);
        stub.BufferLength = sizeof numbers;
        NdrUserMarshalBufferSize(&stub, &sent, variantEntry);
        NdrProxyGetBuffer(proxy, &stub);
        memcpy(stub.Buffer, &numbers, sizeof numbers);
        stub.Buffer += sizeof numbers;
        NdrUserMarshalMarshall(&stub, &sent, variantEntry);
        NdrProxySendReceive(proxy, &stub);
        SetBounds(&stub);
        RequireLocalRepresentation(&message);
        ReadVariant(&stub, returned);
        result = TakeNumber<HRESULT>(&stub);
    });
    if (stub.RpcMsg) NdrProxyFreeBuffer(proxy, &stub);
    FreeValue(VT_VARIANT, &sent);
    if (code == 0) return result;
    FreeValue(VT_VARIANT, returned);
    if (stub.dwStubPhase == PROXY_SENDRECEIVE) Raise(code);
    return NdrProxyErrorHandler(code);
}

HRESULT __stdcall GetTypeInfoCount(void*, uint32_t* count) {
    *count = 0;
    return S_OK;
}

HRESULT __stdcall GetTypeInfo(void*, uint32_t, uint32_t, void** typeInfo) {
    *typeInfo = nullptr;
    return DISP_E_BADINDEX;
}

HRESULT __stdcall GetIDsOfNames(void* proxy, const IID*, const char16_t** names, uint32_t count, uint32_t locale,
                                int32_t* ids) {
    SAFEARRAY* strings = MakeArray(VT_BSTR, {{count, 0}});
    for (uint32_t i = 0; i < count; i++) *static_cast<BSTR*>(strings->Element(i)) = MakeString(names[i]);
    VARIANT found = {};
    HRESULT result =
        CallServer(proxy, GetIDsOfNamesNumber, {0, locale, 0}, MakeVariant(VT_ARRAY | VT_BSTR, strings), &found);
    auto array = static_cast<SAFEARRAY*>(found.byref);
    bool isComplete = found.vt == (VT_ARRAY | VT_I4) && array && array->elementCount == count;
    if (isComplete) memcpy(ids, array->Element(0), count * sizeof *ids);
    FreeValue(VT_VARIANT, &found);
    return isComplete || result < 0 ? result : NdrProxyErrorHandler(RPC_X_BAD_STUB_DATA);
}

// The server has copies of by-reference arguments, and what it changes in them does not come back.
HRESULT __stdcall Invoke(void* proxy, int32_t id, const IID*, uint32_t locale, uint16_t flags, DISPPARAMS* parameters,
                         VARIANT* result, void*, uint32_t*) {
    if (parameters->cNamedArgs) return DISP_E_NONAMEDARGS;
    SAFEARRAY* arguments = MakeArray(VT_VARIANT, {{parameters->cArgs, 0}});
    for (uint32_t i = 0; i < parameters->cArgs; i++)
        CopyValue(VT_VARIANT, &parameters->rgvarg[i], arguments->Element(i));
    VARIANT returned = {};
    HRESULT answer =
        CallServer(proxy, InvokeNumber, {id, locale, flags}, MakeVariant(VT_ARRAY | VT_VARIANT, arguments), &returned);
    if (result) {
        *result = returned;
    } else {
        FreeValue(VT_VARIANT, &returned);
    }
    return answer;
}

// ---- The server's side

struct ServerCall {
    MIDL_STUB_MESSAGE message;
    VARIANT received, returned;
};

HRESULT CallObject(IDispatch* object, uint32_t operation, const Numbers& numbers, ServerCall& call) {
    auto received = static_cast<SAFEARRAY*>(call.received.byref);
    uint32_t count = received->elementCount;
    if (operation == InvokeNumber) {
        DISPPARAMS parameters{static_cast<VARIANT*>(received->Element(0)), nullptr, count, 0};
        return object->Invoke(numbers.id, noIid, numbers.locale, numbers.flags, &parameters, &call.returned, nullptr,
                              nullptr);
    }
    SAFEARRAY* ids = MakeArray(VT_I4, {{count, 0}});
    call.returned = MakeVariant(VT_ARRAY | VT_I4, ids);
    return object->GetIDsOfNames(noIid, static_cast<const char16_t**>(received->Element(0)), count, numbers.locale,
                                 static_cast<int32_t*>(ids->Element(0)));
}

void ReadRequest(ServerCall& call, uint32_t operation, Numbers* numbers) {
    RequireLocalRepresentation(call.message.RpcMsg);
    memcpy(numbers, Take(&call.message, 4, sizeof *numbers), sizeof *numbers);
    ReadVariant(&call.message, &call.received);
    uint16_t elementType = operation == InvokeNumber ? VT_VARIANT : VT_BSTR;
    auto array = static_cast<SAFEARRAY*>(call.received.byref);
    if (call.received.vt != (VT_ARRAY | elementType) || !array) Raise(RPC_X_BAD_STUB_DATA);
    auto names = static_cast<BSTR*>(array->Element(0));
    if (elementType == VT_BSTR && std::count(names, names + array->elementCount, nullptr)) Raise(RPC_X_BAD_STUB_DATA);
}

void Serve(IRpcStubBuffer* self, IRpcChannelBuffer* channel, uint32_t* phase, ServerCall& call) {
    uint32_t operation = call.message.RpcMsg->ProcNum;
    // Proxies answer for type information themselves.
    if (operation != GetIDsOfNamesNumber && operation != InvokeNumber) Raise(RPC_S_PROCNUM_OUT_OF_RANGE);
    Numbers numbers;
    ReadRequest(call, operation, &numbers);

    auto object = reinterpret_cast<IDispatch*>(reinterpret_cast<CStdStubBuffer*>(self)->pvServerObject);
    *phase = STUB_CALL_SERVER;
    HRESULT result = CallObject(object, operation, numbers, call);
    *phase = STUB_MARSHAL;

    call.message.BufferLength = 8;  // for the result, aligned
    NdrUserMarshalBufferSize(&call.message, &call.returned, variantEntry);
    NdrStubGetBuffer(self, channel, &call.message);
    NdrUserMarshalMarshall(&call.message, &call.returned, variantEntry);
    NdrSimpleTypeMarshall(&call.message, &result, FC_LONG);
}

// ---- The tables of IDispatch itself, which the runtime completes like those of the library

CStdPSFactoryBuffer factory;

uint32_t __stdcall ReleaseStub(IRpcStubBuffer* stub) { return NdrCStdStubBuffer2_Release(stub, &factory); }

struct {
    const IID* piid;
    const void* operations[7];
} proxyTable{&IID_IDispatch,
             {reinterpret_cast<void*>(IUnknown_QueryInterface_Proxy), reinterpret_cast<void*>(IUnknown_AddRef_Proxy),
              reinterpret_cast<void*>(IUnknown_Release_Proxy)}};

const PRPC_STUB_FUNCTION stubRoutines[] = {
    nullptr, nullptr, nullptr,
    NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction};

CInterfaceStubVtbl stubTable{
    &IID_IDispatch, nullptr, std::size(stubRoutines), stubRoutines,
    {nullptr, nullptr, ReleaseStub, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr}};

int32_t __stdcall FindIid(const IID* iid, int32_t* index) {
    *index = 0;
    return *iid == IID_IDispatch;
}

const CInterfaceProxyVtbl* const proxyTables[] = {reinterpret_cast<const CInterfaceProxyVtbl*>(&proxyTable)};
const CInterfaceStubVtbl* const stubTables[] = {&stubTable};
const IID* const delegatedIids[] = {&IID_IDispatch};
const ProxyFileInfo file{proxyTables, stubTables, nullptr, delegatedIids, FindIid, 1, 1, nullptr, 0, 0, 0};
const ProxyFileInfo* const files[] = {&file, nullptr};

}  // namespace

const void* const dispatchProxies[4] = {reinterpret_cast<void*>(GetTypeInfoCount), reinterpret_cast<void*>(GetTypeInfo),
                                        reinterpret_cast<void*>(GetIDsOfNames), reinterpret_cast<void*>(Invoke)};

HRESULT GetDispatchFactory(IPSFactoryBuffer** object) {
    return NdrDllGetClassObject(&IID_IDispatch, &IID_IPSFactoryBuffer, reinterpret_cast<void**>(object), files,
                                &IID_IDispatch, &factory);
}

void __stdcall NdrStubForwardingFunction(IRpcStubBuffer* self, IRpcChannelBuffer* channel, RPC_MESSAGE* message,
                                         uint32_t* phase) {
    ServerCall call = {};
    NdrStubInitialize(message, &call.message, &descriptor, channel);
    uint32_t code = Guarded([&] { Serve(self, channel, phase, call); });
    FreeValue(VT_VARIANT, &call.received);
    FreeValue(VT_VARIANT, &call.returned);
    if (code) Raise(code);
    message->BufferLength = call.message.Buffer - message->Buffer;
}

// The automation library's proxy and stub of IDispatch: calling an object by name or number, without type information.
#include "standin/automation.h"
#include "standin/message.h"
#include "standin/runtime.h"
#include <algorithm>

namespace {

constexpr HRESULT DISP_E_BADINDEX = 0x8002000B;
constexpr uint32_t RPC_S_PROCNUM_OUT_OF_RANGE = 1745;
enum : uint32_t { GetIDsOfNamesNumber = 5, InvokeNumber = 6 };

constexpr IID noIid{};
constexpr MIDL_STUB_DESC descriptor = [] {
    MIDL_STUB_DESC memory = {};
    memory.pfnAllocate = NdrOleAllocate;
    memory.pfnFree = NdrOleFree;
    return memory;
}();

// ---- Values in a message

void Put(MIDL_STUB_MESSAGE* message, const void* bytes, uint32_t width) {
    message->Buffer = reinterpret_cast<uint8_t*>(AlignUp(reinterpret_cast<uintptr_t>(message->Buffer), 4));
    memcpy(message->Buffer, bytes, width);
    message->Buffer += width;
}

void PutNumber(MIDL_STUB_MESSAGE* message, uint32_t number) {
    Put(message, &number, sizeof number);
}

template <typename Number>
Number* TakeNumbers(MIDL_STUB_MESSAGE* message, uint32_t count) {
    return reinterpret_cast<Number*>(Take(message, 4, uint64_t{count} * sizeof(Number)));
}

// Places for as many values as the message says it has. Each takes at least 4 bytes of it.
template <typename Value>
Value* PlacesFor(MIDL_STUB_MESSAGE* message, uint32_t count) {
    if (count > static_cast<uint32_t>(message->BufferEnd - message->Buffer) / 4) Raise(RPC_X_BAD_STUB_DATA);
    return static_cast<Value*>(memset(NdrOleAllocate(count * sizeof(Value)), 0, count * sizeof(Value)));
}

void SizeVariant(MIDL_STUB_MESSAGE* message, VARIANT* value) {
    UserMarshalContext context{message->dwDestContext, message};
    message->BufferLength = VARIANT_UserSize(&context.flags, message->BufferLength, value);
}

void PutVariant(MIDL_STUB_MESSAGE* message, VARIANT* value) {
    UserMarshalContext context{message->dwDestContext, message};
    message->Buffer = VARIANT_UserMarshal(&context.flags, message->Buffer, value);
}

void TakeVariant(MIDL_STUB_MESSAGE* message, VARIANT* value) {
    UserMarshalContext context{message->dwDestContext, message};
    message->Buffer = VARIANT_UserUnmarshal(&context.flags, message->Buffer, value);
}

void RequireLocalRepresentation(const RPC_MESSAGE* message) {
    if ((message->DataRepresentation & 0xFFFF) != NDR_LOCAL_DATA_REPRESENTATION) Raise(RPC_X_BAD_STUB_DATA);
}

// ---- The client's side

// Sizes and writes the request, has it carried and reads the out-values, each with a step of the operation's own.
template <typename Size, typename Write, typename Read>
HRESULT CallServer(void* proxy, uint32_t operation, Size size, Write write, Read read) {
    RPC_MESSAGE message;
    MIDL_STUB_MESSAGE stub;
    HRESULT result;
    uint32_t code = Guarded([&] {
        NdrProxyInitialize(proxy, &message, &stub, &descriptor, operation);
        size(&stub);
        NdrProxyGetBuffer(proxy, &stub);
        write(&stub);
        NdrProxySendReceive(proxy, &stub);
        RequireLocalRepresentation(&message);
        read(&stub);
        result = TakeNumber<HRESULT>(&stub);
    });
    NdrProxyFreeBuffer(proxy, &stub);
    if (code && stub.dwStubPhase == PROXY_SENDRECEIVE) Raise(code);
    return code ? NdrProxyErrorHandler(code) : result;
}

HRESULT __stdcall GetTypeInfoCount(void*, uint32_t* count) {
    *count = 0;
    return S_OK;
}

HRESULT __stdcall GetTypeInfo(void*, uint32_t, uint32_t, void** typeInfo) {
    *typeInfo = nullptr;
    return DISP_E_BADINDEX;
}

uint32_t NameWidth(const char16_t* name) {
    return (std::char_traits<char16_t>::length(name) + 1) * sizeof *name;
}

HRESULT __stdcall GetIDsOfNames(void* proxy, const IID*, const char16_t** names, uint32_t count, uint32_t locale,
                                int32_t* ids) {
    return CallServer(
        proxy, GetIDsOfNamesNumber,
        [&](MIDL_STUB_MESSAGE* message) {
            message->BufferLength = 8;
            for (uint32_t i = 0; i < count; i++) message->BufferLength += 8 + NameWidth(names[i]);
        },
        [&](MIDL_STUB_MESSAGE* message) {
            PutNumber(message, locale);
            PutNumber(message, count);
            for (uint32_t i = 0; i < count; i++) {
                PutNumber(message, NameWidth(names[i]));
                Put(message, names[i], NameWidth(names[i]));
            }
        },
        [&](MIDL_STUB_MESSAGE* message) { memcpy(ids, TakeNumbers<int32_t>(message, count), count * sizeof *ids); });
}

// The server had a copy of the place behind a by-reference argument: what it left there replaces the client's value.
void TakeReferredValue(MIDL_STUB_MESSAGE* message, const VARIANT& argument) {
    VARIANT copy = {};
    uint32_t code = Guarded([&] {
        TakeVariant(message, &copy);
        if (copy.vt != argument.vt || !copy.byref != !argument.byref) Raise(RPC_X_BAD_STUB_DATA);
    });
    if (code == 0 && copy.byref) {
        auto place = static_cast<uint8_t*>(argument.byref);
        std::swap_ranges(place, place + ValueWidth(copy.vt & ~VT_BYREF), static_cast<uint8_t*>(copy.byref));
    }
    FreeValue(VT_VARIANT, &copy);
    if (code) Raise(code);
}

HRESULT __stdcall Invoke(void* proxy, int32_t id, const IID*, uint32_t locale, uint16_t flags, DISPPARAMS* parameters,
                         VARIANT* result, void* exception, uint32_t* badArgument) {
    constexpr uint32_t exceptionWidth = 32;
    if (exception) memset(exception, 0, exceptionWidth);
    VARIANT returned = {};
    VARIANT* arguments = parameters->rgvarg;
    uint32_t count = parameters->cArgs, namedCount = parameters->cNamedArgs;

    HRESULT answer = CallServer(
        proxy, InvokeNumber,
        [&](MIDL_STUB_MESSAGE* message) {
            message->BufferLength = (5 + namedCount) * 4;
            for (uint32_t i = 0; i < count; i++) SizeVariant(message, &arguments[i]);
        },
        [&](MIDL_STUB_MESSAGE* message) {
            for (uint32_t number : {uint32_t(id), locale, uint32_t{flags}, count, namedCount}) PutNumber(message, number);
            Put(message, parameters->rgdispidNamedArgs, namedCount * 4);
            for (uint32_t i = 0; i < count; i++) PutVariant(message, &arguments[i]);
        },
        [&](MIDL_STUB_MESSAGE* message) {
            TakeVariant(message, &returned);
            for (uint32_t i = 0; i < count; i++) {
                if (arguments[i].vt & VT_BYREF) TakeReferredValue(message, arguments[i]);
            }
            uint32_t index = TakeNumber<uint32_t>(message);
            if (badArgument) *badArgument = index;
        });
    if (answer >= 0 && result) {
        *result = returned;
    } else {
        FreeValue(VT_VARIANT, &returned);
    }
    return answer;
}

// ---- The server's side

struct ServerCall {
    IRpcStubBuffer* self;
    IRpcChannelBuffer* channel;
    uint32_t* phase;
    MIDL_STUB_MESSAGE message;
    const char16_t** names;
    int32_t* ids;
    VARIANT* arguments;
    uint32_t argumentCount;
    VARIANT result;

    IDispatch* Server() const {
        return reinterpret_cast<IDispatch*>(reinterpret_cast<CStdStubBuffer*>(self)->pvServerObject);
    }
};

void ServeGetIDsOfNames(ServerCall& call) {
    MIDL_STUB_MESSAGE* message = &call.message;
    uint32_t locale = TakeNumber<uint32_t>(message);
    uint32_t count = TakeNumber<uint32_t>(message);
    call.names = PlacesFor<const char16_t*>(message, count);
    call.ids = PlacesFor<int32_t>(message, count);
    for (uint32_t i = 0; i < count; i++) {
        uint32_t length = TakeNumber<uint32_t>(message) / 2;
        call.names[i] = reinterpret_cast<char16_t*>(Take(message, 4, uint64_t{length} * 2));
        if (length == 0 || call.names[i][length - 1] != 0) Raise(RPC_X_BAD_STUB_DATA);
    }

    *call.phase = STUB_CALL_SERVER;
    HRESULT result = call.Server()->GetIDsOfNames(noIid, call.names, count, locale, call.ids);
    *call.phase = STUB_MARSHAL;

    message->BufferLength = (count + 1) * 4;
    NdrStubGetBuffer(call.self, call.channel, message);
    Put(message, call.ids, count * 4);
    PutNumber(message, result);
}

void ServeInvoke(ServerCall& call) {
    MIDL_STUB_MESSAGE* message = &call.message;
    int32_t id = TakeNumber<int32_t>(message);
    uint32_t locale = TakeNumber<uint32_t>(message);
    uint32_t flags = TakeNumber<uint32_t>(message);
    uint32_t count = TakeNumber<uint32_t>(message);
    uint32_t namedCount = TakeNumber<uint32_t>(message);
    int32_t* namedIds = TakeNumbers<int32_t>(message, namedCount);
    call.arguments = PlacesFor<VARIANT>(message, count);
    call.argumentCount = count;
    for (uint32_t i = 0; i < count; i++) TakeVariant(message, &call.arguments[i]);

    DISPPARAMS parameters{call.arguments, namedIds, count, namedCount};
    uint32_t badArgument = 0;
    *call.phase = STUB_CALL_SERVER;
    HRESULT result = call.Server()->Invoke(id, noIid, locale, flags, &parameters, &call.result, nullptr, &badArgument);
    *call.phase = STUB_MARSHAL;

    auto forEachOut = [&](void (*step)(MIDL_STUB_MESSAGE*, VARIANT*)) {
        step(message, &call.result);
        for (uint32_t i = 0; i < count; i++) {
            if (call.arguments[i].vt & VT_BYREF) step(message, &call.arguments[i]);
        }
    };
    message->BufferLength = 0;
    forEachOut(SizeVariant);
    message->BufferLength += 12;
    NdrStubGetBuffer(call.self, call.channel, message);
    forEachOut(PutVariant);
    PutNumber(message, badArgument);
    PutNumber(message, result);
}

void FreeValues(ServerCall& call) {
    for (uint32_t i = 0; i < call.argumentCount; i++) FreeValue(VT_VARIANT, &call.arguments[i]);
    FreeValue(VT_VARIANT, &call.result);
    NdrOleFree(call.arguments);
    NdrOleFree(call.names);
    NdrOleFree(call.ids);
}

// ---- The tables of IDispatch itself

constexpr uint32_t operationCount = 7;

struct ProxyTable {
    const IID* piid;
    const void* operations[operationCount];
};
const ProxyTable proxyTable{
    &IID_IDispatch,
    {reinterpret_cast<void*>(IUnknown_QueryInterface_Proxy), reinterpret_cast<void*>(IUnknown_AddRef_Proxy),
     reinterpret_cast<void*>(IUnknown_Release_Proxy), reinterpret_cast<void*>(GetTypeInfoCount),
     reinterpret_cast<void*>(GetTypeInfo), reinterpret_cast<void*>(GetIDsOfNames), reinterpret_cast<void*>(Invoke)}};

CStdPSFactoryBuffer factory;

uint32_t __stdcall ReleaseStub(IRpcStubBuffer* stub) {
    return NdrCStdStubBuffer_Release(stub, &factory);
}

const PRPC_STUB_FUNCTION stubRoutines[operationCount] = {nullptr, nullptr, nullptr,
    NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction};

const CInterfaceStubVtbl stubTable{
    &IID_IDispatch, nullptr, operationCount, stubRoutines,
    {CStdStubBuffer_QueryInterface, CStdStubBuffer_AddRef, ReleaseStub, CStdStubBuffer_Connect,
     CStdStubBuffer_Disconnect, CStdStubBuffer_Invoke, CStdStubBuffer_IsIIDSupported, CStdStubBuffer_CountRefs,
     CStdStubBuffer_DebugServerQueryInterface, CStdStubBuffer_DebugServerRelease}};

int32_t __stdcall FindIid(const IID* iid, int32_t* index) {
    *index = 0;
    return SameId(*iid, IID_IDispatch);
}

const CInterfaceProxyVtbl* const proxyTables[] = {reinterpret_cast<const CInterfaceProxyVtbl*>(&proxyTable)};
const CInterfaceStubVtbl* const stubTables[] = {&stubTable};
const IID* const delegatedIids[] = {nullptr};
const ProxyFileInfo file{proxyTables, stubTables, nullptr, delegatedIids, FindIid, 1, 1, nullptr, 0, 0, 0};
const ProxyFileInfo* const files[] = {&file, nullptr};

}  // namespace

const void* const dispatchProxies[4] = {proxyTable.operations[3], proxyTable.operations[4], proxyTable.operations[5],
                                        proxyTable.operations[6]};

HRESULT GetDispatchFactory(IPSFactoryBuffer** object) {
    return NdrDllGetClassObject(&IID_IDispatch, &IID_IPSFactoryBuffer, reinterpret_cast<void**>(object), files,
                                &IID_IDispatch, &factory);
}

void __stdcall NdrStubForwardingFunction(IRpcStubBuffer* self, IRpcChannelBuffer* channel, RPC_MESSAGE* message,
                                         uint32_t* phase) {
    ServerCall call = {};
    call.self = self;
    call.channel = channel;
    call.phase = phase;
    NdrStubInitialize(message, &call.message, &descriptor, channel);
    uint32_t code = Guarded([&] {
        RequireLocalRepresentation(message);
        switch (message->ProcNum) {
            case GetIDsOfNamesNumber: return ServeGetIDsOfNames(call);
            case InvokeNumber: return ServeInvoke(call);
            default: Raise(RPC_S_PROCNUM_OUT_OF_RANGE);  // proxies answer for type information themselves
        }
    });
    FreeValues(call);
    if (code) Raise(code);
    message->BufferLength = call.message.Buffer - message->Buffer;
}

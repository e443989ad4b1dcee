// The client's side of every operation: sends the in-values, fetches the out-values and the server's result.
#include "frame/descriptor.h"
#include "frame/kinds.h"
#include "frame/routines.h"

namespace {

// Returns false where a pointer that must lead somewhere is null.
bool ClearPlaces(const Operation& operation, const Word* arguments) {
    bool complete = true;
    for (unsigned i = 0; i < operation.all; ++i) {
        const Parameter& parameter = operation.parameters[i];
        if (parameter.kind < InValuePointer) continue;
        Word* place = reinterpret_cast<Word*>(arguments[parameter.argument]);
        if (!place) {
            complete = false;
        } else if (parameter.kind >= OutPointer) {
            place[0] = 0;
            if (parameter.kind == OutVariant) place[1] = place[2] = place[3] = 0;
        }
    }
    return complete;
}

void SizeRequest(const Operation& operation, Word* arguments, MIDL_STUB_MESSAGE* stub) {
    stub->BufferLength = operation.request;
    for (unsigned i = 0; i < operation.ins; ++i) {
        const Parameter& in = operation.parameters[i];
        if (Size size = kindSteps[in.kind].size) size(stub, ValueOf(in, arguments), typeFormats.entries + in.value);
    }
}

void MarshalRequest(const Operation& operation, Word* arguments, MIDL_STUB_MESSAGE* stub) {
    for (unsigned i = 0; i < operation.ins; ++i) {
        const Parameter& in = operation.parameters[i];
        kindSteps[in.kind].marshal(stub, ValueOf(in, arguments), typeFormats.entries + in.value);
    }
}

HRESULT ReadReply(const Operation& operation, Word* arguments, const RPC_MESSAGE& message, MIDL_STUB_MESSAGE* stub) {
    stub->BufferStart = message.Buffer;
    stub->BufferEnd = message.Buffer + message.BufferLength;
    if (IsForeign(message)) NdrConvert(stub, procedureFormats.entries + operation.format);
    for (unsigned i = operation.ins; i < operation.all; ++i) {
        const Parameter& out = operation.parameters[i];
        void** place = reinterpret_cast<void**>(&arguments[out.argument]);
        kindSteps[out.kind].unmarshal(stub, place, typeFormats.entries + out.value, 0);
    }
    return Read<uint32_t>(stub);
}

// Apart from RunProxy because the compiler makes a call of each step that stands inside a guarded region.
HRESULT Exchange(const Operation& operation, Word* arguments, const RPC_MESSAGE& message, MIDL_STUB_MESSAGE* stub) {
    void* proxy = reinterpret_cast<void*>(arguments[0]);
    SizeRequest(operation, arguments, stub);
    NdrProxyGetBuffer(proxy, stub);
    MarshalRequest(operation, arguments, stub);
    NdrProxySendReceive(proxy, stub);
    return ReadReply(operation, arguments, message, stub);
}

HRESULT Fail(const Operation& operation, const Word* arguments, MIDL_STUB_MESSAGE* stub, uint32_t code) {
    for (unsigned i = operation.ins; i < operation.all; ++i) {
        const Parameter& out = operation.parameters[i];
        NdrClearOutParameters(stub, typeFormats.entries + out.entry, reinterpret_cast<void*>(arguments[out.argument]));
    }
    return NdrProxyErrorHandler(code);
}

}  // namespace

HRESULT __fastcall RunProxy(const Operation& operation, Word* arguments) {
    void* proxy = reinterpret_cast<void*>(arguments[0]);
    RPC_MESSAGE message;
    MIDL_STUB_MESSAGE stub;
    HRESULT result;

    bool complete = ClearPlaces(operation, arguments);

    // The filter and the handler read these even when NdrProxyInitialize raises before it has filled the record.
    stub.dwStubPhase = 0;
    stub.StubDesc = &stubDescriptor;
    stub.pfnAllocate = NdrOleAllocate;
    stub.pfnFree = NdrOleFree;

    __try {
        NdrProxyInitialize(proxy, &message, &stub, &stubDescriptor, operation.number);
        if (!complete) RpcRaiseException(RPC_X_NULL_REF_POINTER);
        __try {
            result = Exchange(operation, arguments, message, &stub);
        } __finally {
            NdrProxyFreeBuffer(proxy, &stub);
        }
    } __except (stub.dwStubPhase != PROXY_SENDRECEIVE) {
        result = Fail(operation, arguments, &stub, _exception_code());
    }
    return result;
}

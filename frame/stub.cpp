// The server's side of every operation: reads the in-values, calls the object, returns its out-values and its result.
#include "frame/descriptor.h"
#include "frame/kinds.h"
#include "frame/routines.h"

namespace {

struct Call {
    MIDL_STUB_MESSAGE stub;
    const Operation* operation;
    Word words[MostWords];  // the argument list for the server object, then the places of the out-values
};

void ReadRequest(Call* call, const Operation& operation, const RPC_MESSAGE& message) {
    if (operation.ins && IsForeign(message)) NdrConvert(&call->stub, procedureFormats.entries + operation.format);
    for (unsigned i = 0; i < operation.ins; ++i) {
        const Parameter& in = operation.parameters[i];
        void* value = &call->words[in.argument];
        void** place = in.kind >= InInterface ? static_cast<void**>(value) : &value;
        kindSteps[in.kind].unmarshal(&call->stub, place, typeFormats.entries + in.value, 0);
    }
}

void PointOuts(Call* call, const Operation& operation) {
    for (unsigned i = operation.ins; i < operation.all; ++i) {
        const Parameter& out = operation.parameters[i];
        call->words[out.argument] = reinterpret_cast<Word>(&call->words[out.place]);
    }
}

// Pushes the argument list, last word first, and calls the method, which removes it.
__declspec(naked) HRESULT __fastcall CallMethod(const void* method, const Word* words, unsigned count) {
    __asm {
        mov eax, [esp + 4]
    next:
        push dword ptr [edx + eax * 4 - 4]
        dec eax
        jnz next
        call ecx
        ret 4
    }
}

HRESULT CallServer(Call* call, const Operation& operation, IRpcStubBuffer* self) {
    IUnknown* server = reinterpret_cast<CStdStubBuffer*>(self)->pvServerObject;
    call->words[0] = reinterpret_cast<Word>(server);
    return CallMethod(server->lpVtbl[operation.number], call->words, operation.arguments);
}

void SizeReply(Call* call, const Operation& operation) {
    call->stub.BufferLength = operation.reply;
    for (unsigned i = operation.ins; i < operation.all; ++i) {
        const Parameter& out = operation.parameters[i];
        if (Size size = kindSteps[out.kind].size)
            size(&call->stub, reinterpret_cast<void*>(call->words[out.argument]), typeFormats.entries + out.value);
    }
}

void WriteReply(Call* call, const Operation& operation, HRESULT result) {
    for (unsigned i = operation.ins; i < operation.all; ++i) {
        const Parameter& out = operation.parameters[i];
        void* value = reinterpret_cast<void*>(call->words[out.argument]);
        kindSteps[out.kind].marshal(&call->stub, value, typeFormats.entries + out.value);
    }
    Write<uint32_t>(&call->stub, result);
}

// Apart from CallStub because the compiler makes a call of each step that stands inside a guarded region.
void Serve(Call* call, IRpcStubBuffer* self, IRpcChannelBuffer* channel, const RPC_MESSAGE& request, uint32_t* phase) {
    const Operation& operation = *call->operation;
    ReadRequest(call, operation, request);
    PointOuts(call, operation);
    *phase = STUB_CALL_SERVER;
    HRESULT result = CallServer(call, operation, self);
    *phase = STUB_MARSHAL;
    SizeReply(call, operation);
    NdrStubGetBuffer(self, channel, &call->stub);
    WriteReply(call, operation, result);
}

// Never inlined: the compiler gets addresses wrong in a __finally block that reaches into a local record.
[[gnu::noinline]] void FreeValues(Call* call) {
    const Operation& operation = *call->operation;
    for (unsigned i = 0; i < operation.all; ++i) {
        const Parameter& parameter = operation.parameters[i];
        if (Free free = kindSteps[parameter.kind].free)
            free(&call->stub, ValueOf(parameter, call->words), typeFormats.entries + parameter.entry);
    }
}

}  // namespace

void __thiscall CallStub(const Operation& operation, IRpcStubBuffer* self, IRpcChannelBuffer* channel,
                         RPC_MESSAGE* message, uint32_t* phase) {
    Call call;
    call.operation = &operation;
    for (unsigned i = 1; i < operation.words; ++i) call.words[i] = 0;
    NdrStubInitialize(message, &call.stub, &stubDescriptor, channel);
    __try {
        Serve(&call, self, channel, *message, phase);
    } __finally {
        FreeValues(&call);
    }
    message->BufferLength = call.stub.Buffer - message->Buffer;
}

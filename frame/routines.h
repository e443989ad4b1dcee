// The two routines that serve every operation, as the thin routines of the interfaces call them.
#pragma once
#include "frame/operation.h"
#include "platform/platform.h"

extern "C" void* _AddressOfReturnAddress();

HRESULT __fastcall RunProxy(const Operation&, Word* arguments);

// __thiscall takes the description in a register and leaves the arguments where the client put them, so that a thin
// routine is one load and one jump. The called routine removes the arguments: each length of their list has its own.
template <typename... Words>
[[gnu::noinline]] HRESULT __thiscall CallProxy(const Operation& operation, Words...) {
    return RunProxy(operation, static_cast<Word*>(_AddressOfReturnAddress()) + 1);
}

void __thiscall CallStub(const Operation&, IRpcStubBuffer*, IRpcChannelBuffer*, RPC_MESSAGE*, uint32_t* phase);

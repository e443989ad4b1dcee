// What each kind of parameter takes to size, marshal, unmarshal and free, for the proxy and the stub alike.
#pragma once
#include "frame/operation.h"
#include "platform/platform.h"

using Size = void(__stdcall*)(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
using Marshal = uint8_t*(__stdcall*)(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);
using Unmarshal = uint8_t*(__stdcall*)(MIDL_STUB_MESSAGE*, void** value, const uint8_t* format, uint8_t mustAllocate);
using Free = void(__stdcall*)(MIDL_STUB_MESSAGE*, void* value, const uint8_t* format);

struct KindSteps {
    Size size;  // null where the operation's constant covers the value
    Marshal marshal;
    Unmarshal unmarshal;
    Free free;  // null where the value owns nothing
};
extern const KindSteps kindSteps[KindCount];

// What the steps work on: the pointer that was passed, or the address of the value that was.
inline void* ValueOf(const Parameter& parameter, Word* arguments) {
    Word* argument = &arguments[parameter.argument];
    return parameter.kind >= InInterface ? reinterpret_cast<void*>(*argument) : argument;
}

// The bytes that alignment passes over travel too: they become zero, so that no old memory leaves the process. Those
// behind a narrow value do because it is written as a word; the message always has room for that.
template <typename T>
void Write(MIDL_STUB_MESSAGE* message, T value) {
    uint8_t* place = message->Buffer;
    while (reinterpret_cast<uintptr_t>(place) % sizeof(T)) *place++ = 0;
    const auto written = value | Word();
    __builtin_memcpy(place, &written, sizeof(written));
    message->Buffer = place + sizeof(T);
}

template <typename T>
T Read(MIDL_STUB_MESSAGE* message) {
    const uintptr_t place = (reinterpret_cast<uintptr_t>(message->Buffer) + sizeof(T) - 1) & -sizeof(T);
    uint8_t* end = reinterpret_cast<uint8_t*>(place + sizeof(T));
    if (end > message->BufferEnd) RpcRaiseException(RPC_X_BAD_STUB_DATA);
    message->Buffer = end;
    return *reinterpret_cast<T*>(place);
}

// Only the low half tells the form of the data.
inline bool IsForeign(const RPC_MESSAGE& message) {
    return static_cast<uint16_t>(message.DataRepresentation) != NDR_LOCAL_DATA_REPRESENTATION;
}

// What each kind of parameter takes to size, marshal, unmarshal and free, for the proxy and the stub alike.
#pragma once
#include "frame/operation.h"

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

template <typename T>
T* Align(uint8_t* position) {
    return reinterpret_cast<T*>((reinterpret_cast<uintptr_t>(position) + sizeof(T) - 1) & -sizeof(T));
}

// Writes a value at the next multiple of its size. Bytes passed over become zero: they travel too.
template <typename T>
void Write(MIDL_STUB_MESSAGE* message, T value) {
    struct __attribute__((packed)) Unaligned {
        T value;
    };
    reinterpret_cast<Unaligned*>(message->Buffer)->value = 0;
    T* place = Align<T>(message->Buffer);
    *place = value;
    message->Buffer = reinterpret_cast<uint8_t*>(place + 1);
}

template <typename T>
T Read(MIDL_STUB_MESSAGE* message) {
    T* place = Align<T>(message->Buffer);
    if (reinterpret_cast<uint8_t*>(place + 1) > message->BufferEnd) RpcRaiseException(RPC_X_BAD_STUB_DATA);
    message->Buffer = reinterpret_cast<uint8_t*>(place + 1);
    return *place;
}

// Only the low half tells the form of the data.
inline bool IsForeign(const RPC_MESSAGE& message) {
    return static_cast<uint16_t>(message.DataRepresentation) != NDR_LOCAL_DATA_REPRESENTATION;
}

// Buffers of messages: their memory, what is released with it, and taking values out without reading past the end.
#pragma once
#include "platform/platform.h"
#include "standin/demands.h"
#include "standin/exceptions.h"

#include <cstring>
#include <functional>
#include <vector>

uint8_t* NewBuffer(uint32_t size);  // of litter, at a multiple of 8; null when there is no room
void FreeBuffer(uint8_t*);          // ignores null

// What is to be done when the buffer is freed. Taking leaves that to the caller.
void DoWhenFreed(const uint8_t* buffer, std::function<void()> task);
std::vector<std::function<void()>> TakeTasks(const uint8_t* buffer);

inline uintptr_t AlignUp(uintptr_t position, uint32_t alignment) { return (position + alignment - 1) & -alignment; }

inline void SetBounds(MIDL_STUB_MESSAGE* message) {
    message->BufferStart = message->RpcMsg->Buffer;
    message->BufferEnd = message->BufferStart + message->RpcMsg->BufferLength;
}

inline void DemandBounds(const MIDL_STUB_MESSAGE* message) {
    const RPC_MESSAGE& received = *message->RpcMsg;
    Demand(message->BufferStart == received.Buffer && message->BufferEnd == received.Buffer + received.BufferLength,
           "BufferStart and BufferEnd enclose the message that the engine reads");
}

// Returns the place of the next bytes and moves the message's `Buffer` behind them.
inline uint8_t* Take(MIDL_STUB_MESSAGE* message, uint32_t alignment, uint64_t width) {
    DemandBounds(message);
    auto position = reinterpret_cast<uint8_t*>(AlignUp(reinterpret_cast<uintptr_t>(message->Buffer), alignment));
    if (position > message->BufferEnd || static_cast<uint64_t>(message->BufferEnd - position) < width)
        Raise(RPC_X_BAD_STUB_DATA);
    message->Buffer = position + width;
    return position;
}

template <typename Number>
Number TakeNumber(MIDL_STUB_MESSAGE* message) {
    Number number;
    memcpy(&number, Take(message, sizeof number, sizeof number), sizeof number);
    return number;
}

// Turns messages from one byte order into the other, guided by the format strings alone.
#pragma once
#include "platform/platform.h"

enum class Conversion {
    ToLocal,    // a message that a peer with the other byte order wrote
    ToForeign,  // a message of our own, for tests that play such a peer
};

// Swaps in place the values between `start` and `end`: the in-values of an operation, or its out-values and result.
// Returns where the last one ends, or null when the bytes are not what the operation's entry of the procedure format
// string describes.
uint8_t* ConvertMessage(uint8_t* start, uint8_t* end, bool isReply, Conversion, const uint8_t* procedureFormat,
                        const uint8_t* typeFormats);

// How an operation is described: the constants by which its two routines differ from all others.
// The generator takes its kinds and limits from here, so nothing in it may need the platform.
#pragma once
#include <stdint.h>

// A 32-bit place of an argument list. Floating-point values travel as words too: the floating-point unit would change
// some of their bits.
using Word = uint32_t;

// Room in a stub routine for an argument list and the out-values behind it.
constexpr unsigned MostWords = 32;

// How a parameter is passed. The order tells what kinds have in common, and numbers the rows of the table in kinds.cpp.
enum Kind : uint8_t {
    // by value
    InChar,
    InShort,
    InLong,  // also float
    InDouble,
    InEnum,
    InValue,  // BSTR, VARIANT
    // by a pointer that may be null
    InInterface,
    // by a pointer that must lead somewhere
    InValuePointer,      // BSTR*
    InInterfacePointer,  // a pointer to an interface pointer
    OutChar,
    OutShort,
    OutLong,  // also float
    OutDouble,
    OutEnum,
    // the same, to a place that holds nothing before the call
    OutPointer,  // BSTR, SAFEARRAY
    OutInterface,
    OutVariant,
    KindCount
};

struct Parameter {
    Kind kind;
    uint8_t argument;  // its first word in the argument list, whose word 0 is the object
    uint8_t place;     // the stub's first word for the value itself: an in-value's is its argument
    uint16_t entry;    // its entry in the type format string, by which it is freed and cleared
    uint16_t value;    // the entry by which its value is sized, marshalled and unmarshalled
};

struct Operation {
    uint16_t format;  // its entry in the procedure format string
    uint16_t reply;   // bytes to ask for in the reply, besides those that the parameters' sizing calls add
    uint8_t request;  // the same for the request
    uint8_t number;
    uint8_t arguments;  // words of the argument list
    uint8_t words;      // the same with the places of the out-values behind them
    uint8_t ins, all;   // parameters
    Parameter parameters[];  // the in-values, then the out-values, each in declaration order
};

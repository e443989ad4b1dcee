// How to read the format strings that describe the library's parameters: their characters, widths and offsets.
#pragma once
#include <cstdint>
#include <cstring>

enum FormatCharacter : uint8_t {
    FC_LONG = 0x08,
    FC_RP = 0x11,
    FC_UP = 0x12,
    FC_OP = 0x13,
    FC_STRUCT = 0x15,
    FC_PSTRUCT = 0x16,
    FC_CSTRUCT = 0x17,
    FC_BOGUS_STRUCT = 0x1A,
    FC_CARRAY = 0x1B,
    FC_SMFARRAY = 0x1D,
    FC_BOGUS_ARRAY = 0x21,
    FC_ENCAPSULATED_UNION = 0x2A,
    FC_NON_ENCAPSULATED_UNION = 0x2B,
    FC_IP = 0x2F,
    FC_POINTER = 0x36,
    FC_PP = 0x4B,
    FC_EMBEDDED_COMPLEX = 0x4C,
    FC_IN_PARAM_BASETYPE = 0x4E,
    FC_OUT_PARAM = 0x51,
    FC_RETURN_PARAM_BASETYPE = 0x53,
    FC_CONSTANT_IID = 0x5A,
    FC_END = 0x5B,
    FC_PAD = 0x5C,
    FC_USER_MARSHAL = 0xB4,
};

enum PointerFlag : uint8_t {
    FC_ALLOCED_ON_STACK = 0x04,
    FC_SIMPLE_POINTER = 0x08,
};

// Bytes of each base type, by its format character from 0x01 (byte) to 0x0E (enum32).
constexpr uint8_t BaseTypeWidths[] = {0, 1, 1, 1, 1, 2, 2, 2, 4, 4, 4, 8, 8, 2, 4};

template <typename Number>
Number ReadFormat(const uint8_t* field) {
    Number number;
    memcpy(&number, field, sizeof number);
    return number;
}

inline const uint8_t* Target(const uint8_t* offsetField) { return offsetField + ReadFormat<int16_t>(offsetField); }

// The entry that a pointer entry leads to. A base type written inside the pointer entry is an entry itself.
inline const uint8_t* Pointee(const uint8_t* pointer) {
    return pointer[1] & FC_SIMPLE_POINTER ? pointer + 2 : Target(pointer + 2);
}

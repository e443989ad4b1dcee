// The characters of the NDR engine's format strings.
#pragma once
#include <stdint.h>

// A list, so that the generator can make a table of their names as well.
#define FORMAT_CHARACTERS(X)           \
    /* base types */                   \
    X(FC_BYTE, 0x01)                   \
    X(FC_CHAR, 0x02)                   \
    X(FC_SHORT, 0x06)                  \
    X(FC_USHORT, 0x07)                 \
    X(FC_LONG, 0x08)                   \
    X(FC_ULONG, 0x09)                  \
    X(FC_FLOAT, 0x0A)                  \
    X(FC_HYPER, 0x0B)                  \
    X(FC_DOUBLE, 0x0C)                 \
    X(FC_ENUM32, 0x0E)                 \
    /* pointers, and their flags */    \
    X(FC_RP, 0x11)                     \
    X(FC_UP, 0x12)                     \
    X(FC_OP, 0x13)                     \
    X(FC_ALLOCED_ON_STACK, 0x04)       \
    X(FC_SIMPLE_POINTER, 0x08)         \
    X(FC_POINTER_DEREF, 0x10)          \
    /* other types */                  \
    X(FC_STRUCT, 0x15)                 \
    X(FC_PSTRUCT, 0x16)                \
    X(FC_CSTRUCT, 0x17)                \
    X(FC_BOGUS_STRUCT, 0x1A)           \
    X(FC_CARRAY, 0x1B)                 \
    X(FC_SMFARRAY, 0x1D)               \
    X(FC_BOGUS_ARRAY, 0x21)            \
    X(FC_ENCAPSULATED_UNION, 0x2A)     \
    X(FC_NON_ENCAPSULATED_UNION, 0x2B) \
    X(FC_IP, 0x2F)                     \
    X(FC_USER_MARSHAL, 0xB4)           \
    /* inside a type's entry */        \
    X(FC_POINTER, 0x36)                \
    X(FC_NO_REPEAT, 0x46)              \
    X(FC_VARIABLE_REPEAT, 0x48)        \
    X(FC_FIXED_OFFSET, 0x49)           \
    X(FC_PP, 0x4B)                     \
    X(FC_EMBEDDED_COMPLEX, 0x4C)       \
    X(FC_CONSTANT_IID, 0x5A)           \
    X(FC_END, 0x5B)                    \
    X(FC_PAD, 0x5C)                    \
    /* parameters of a procedure */    \
    X(FC_IN_PARAM, 0x4D)               \
    X(FC_IN_PARAM_BASETYPE, 0x4E)      \
    X(FC_OUT_PARAM, 0x51)              \
    X(FC_RETURN_PARAM_BASETYPE, 0x53)

#define FORMAT_CHARACTER(name, value) constexpr uint8_t name = value;
FORMAT_CHARACTERS(FORMAT_CHARACTER)
#undef FORMAT_CHARACTER

// Strings, variants and arrays of the automation library: what clients, servers and tests do with them.
#pragma once
#include "platform/platform.h"

#include <cstring>
#include <initializer_list>
#include <string_view>

enum VARTYPE : uint16_t {
    VT_EMPTY, VT_NULL, VT_I2, VT_I4, VT_R4, VT_R8, VT_CY, VT_DATE, VT_BSTR, VT_DISPATCH, VT_ERROR, VT_BOOL, VT_VARIANT,
    VT_UNKNOWN, VT_DECIMAL, VT_I1 = 16, VT_UI1, VT_UI2, VT_UI4, VT_I8, VT_UI8, VT_INT, VT_UINT,
    VT_ARRAY = 0x2000,
    VT_BYREF = 0x4000,
};

// The bytes that a value of a type fills in memory, 0 where there is no such value.
uint32_t ValueWidth(uint16_t type);

bool CanTravel(uint16_t vt);    // whether messages can carry variants of this type
void* ValueOf(const VARIANT&);  // the place of its value, null when it refers to none

struct SAFEARRAYBOUND {
    uint32_t cElements;
    int32_t lLbound;
};

// The elements follow the bounds. The library hands arrays on without looking inside, so the layout is our own.
struct SAFEARRAY {
    uint16_t cDims;
    uint16_t elementType;
    uint32_t elementCount;
    SAFEARRAYBOUND rgsabound[];

    void* Element(uint32_t index) {
        return reinterpret_cast<uint8_t*>(rgsabound + cDims) + index * ValueWidth(elementType);
    }
};

// Strings count in bytes, and an odd number is legal. A null string is not an empty one.
BSTR MakeString(std::u16string_view);
BSTR MakeString(const void* bytes, uint32_t length);
uint32_t StringLength(BSTR);  // in bytes

SAFEARRAY* MakeArray(uint16_t elementType, std::initializer_list<SAFEARRAYBOUND>);  // of zero, null or empty elements

// The variant takes over what the value owns. Without a value it is null or zero.
template <typename Value = uint64_t>
VARIANT MakeVariant(uint16_t type, Value value = {}) {
    static_assert(sizeof value <= sizeof VARIANT::value);
    VARIANT variant{};
    variant.vt = type;
    memcpy(&variant.value, &value, sizeof value);
    return variant;
}

// Values of any type at an address: VT_BSTR for a BSTR*, VT_VARIANT for a VARIANT*, VT_ARRAY for a SAFEARRAY**.
// Copies are deep and take references. A VT_BYREF variant owns the place that it refers to, which comes from
// NdrOleAllocate: FreeValue gives it back. A freed value is zero.
void CopyValue(uint16_t type, const void* from, void* to);
bool SameValue(uint16_t type, const void* one, const void* other);
void FreeValue(uint16_t type, void* value);

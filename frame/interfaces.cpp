// The proxy file table, through which the runtime finds every interface, and the lookup by IID.
#include "frame/interfaces.h"

#include "frame/tables.h"

static const IID IID_IDispatch = {0x00020400, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

#define INTERFACE(name, tables, base) extern tables name##_Tables;
#include "interfaces.inc"

// Only the list of names is constant: the platform keeps the names themselves and the other lists in writable memory.
#define INTERFACE(name, tables, base) static char name##_Name[] = #name;
#include "interfaces.inc"

#define INTERFACE(name, tables, base) reinterpret_cast<const CInterfaceProxyVtbl*>(&name##_Tables),
static const CInterfaceProxyVtbl* proxyVtables[] = {
#include "interfaces.inc"
    nullptr};

#define INTERFACE(name, tables, base) &name##_Tables.stub,
static const CInterfaceStubVtbl* stubVtables[] = {
#include "interfaces.inc"
    nullptr};

#define INTERFACE(name, tables, base) base,
static const IID* delegatedBases[] = {
#include "interfaces.inc"
    nullptr};

#define INTERFACE(name, tables, base) name##_Name,
static const char* const names[] = {
#include "interfaces.inc"
    nullptr};

constexpr int32_t InterfaceCount = sizeof(names) / sizeof(names[0]) - 1;
static_assert(InterfaceCount > 1, "IID_Lookup begins at the second interface or behind it");

static inline int Compare(const IID* sought, int32_t position) {
    const uint8_t* a = reinterpret_cast<const uint8_t*>(sought);
    const uint8_t* b = reinterpret_cast<const uint8_t*>(proxyVtables[position]->piid);
    for (unsigned i = 0; i < sizeof(IID); ++i)
        if (a[i] != b[i]) return a[i] - b[i];
    return 0;
}

constexpr int32_t LargestPowerOfTwoBelow(int32_t limit) {
    int32_t power = 1;
    while (power * 2 < limit) power *= 2;
    return power;
}

// Bisects the sorted list by powers of two, the platform's own order of comparisons.
[[gnu::section(".orpc")]] int32_t __stdcall IID_Lookup(const IID* iid, int32_t* index) {
    constexpr int32_t middle = LargestPowerOfTwoBelow(InterfaceCount);
    int32_t low = -1;
    int order = Compare(iid, middle);
    if (order == 0) {
        *index = middle;
        return 1;
    }
    if (order > 0) low = InterfaceCount - middle;
    for (int32_t step = middle / 2; step > 0; step /= 2) {
        order = Compare(iid, low + step);
        if (order >= 0) low += step;
        if (order == 0) {
            *index = low;
            return 1;
        }
    }
    if (++low >= InterfaceCount || Compare(iid, low) != 0) return 0;
    *index = low;
    return 1;
}

static const ProxyFileInfo proxyFile = {
    proxyVtables, stubVtables, names, delegatedBases, IID_Lookup, InterfaceCount, 1, nullptr, 0, 0, 0};

const ProxyFileInfo* proxyFileList[] = {&proxyFile, nullptr};

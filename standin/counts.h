// Counts what the stand-in has given out and not had back, so that tests can tell a leak.
#pragma once
#include <atomic>
#include <cstdint>

struct Counts {
    std::atomic<int32_t> places;      // blocks of NdrOleAllocate
    std::atomic<int32_t> strings;     // BSTRs
    std::atomic<int32_t> arrays;      // SAFEARRAYs
    std::atomic<int32_t> buffers;     // message buffers
    std::atomic<int32_t> references;  // interface pointers on their way in a message
    std::atomic<int32_t> proxies;     // proxy objects
    std::atomic<int32_t> stubs;       // stub buffers

    int32_t Outstanding() const { return places + strings + arrays + buffers + references + proxies + stubs; }
};
inline Counts counts;

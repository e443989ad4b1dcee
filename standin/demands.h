// What the platform demands of a library. Where Windows would crash, leak or only go wrong now and then, the run ends.
#pragma once
#include <cstddef>
#include <cstdint>

// What the heap holds before it is written, and after it is freed.
constexpr uint8_t Litter = 0xCC;

// Ends the process with one line unless the rule is kept.
void Demand(bool isKept, const char* rule);

// Calls a routine of the library as __stdcall, on a stack that is not clean.
uint32_t CallWithWords(const void* routine, const uint32_t* words, size_t count);

uint32_t CallLibrary(auto* routine, auto... arguments) {
    const uint32_t words[] = {uint32_t(arguments)..., 0};
    return CallWithWords(reinterpret_cast<const void*>(routine), words, sizeof...(arguments));
}

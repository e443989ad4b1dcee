// The platform's structured exceptions, for code that runs the library where Windows is not.
#pragma once
#include <cstdint>

// Gives the calling thread its exception chain. Every thread does this once, before it enters the library.
void PrepareThread();

// Raises an exception that the library's guarded regions and Guarded() see. Unwinding runs the library's __finally
// blocks but no C++ destructors: whoever may be passed on the way holds no lock and owns no memory.
[[noreturn]] void Raise(uint32_t code);

inline void RaiseFailure(int32_t result) {
    if (result < 0) Raise(result);
}

// Calls body(context). Returns 0, or the code of the exception that left it.
uint32_t CallGuarded(void (*body)(void* context), void* context);

template <typename Body>
uint32_t Guarded(Body body) {
    return CallGuarded([](void* context) { (*static_cast<Body*>(context))(); }, &body);
}

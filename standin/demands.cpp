// Ends a run in which the library breaks a rule, and makes the calls into the library.
#include "standin/demands.h"
#include "platform/platform.h"

#include <cstdio>
#include <cstdlib>

void Demand(bool isKept, const char* rule) {
    if (isKept) return;
    fflush(stdout);
    fprintf(stderr, "The library breaks a rule of the platform: %s.\n", rule);
    abort();
}

uint32_t CallWithWords(const void* routine, const uint32_t* words, size_t count) {
    // The worst that a stack can hold: as a pointer it leads nowhere, as a phase it lets every exception pass.
    constexpr uint32_t litter = PROXY_SENDRECEIVE;
    uint32_t litterWords = 256, unremoved;
    asm volatile("mov %%esp, %%esi\n\t"
                 "1: push %[litter]\n\t"
                 "dec %%edi\n\t"
                 "jnz 1b\n\t"
                 "mov %%esi, %%esp\n\t"
                 "jecxz 3f\n\t"
                 "2: push -4(%%edx, %%ecx, 4)\n\t"
                 "loop 2b\n\t"
                 "3: call *%%eax\n\t"
                 "sub %%esp, %%esi\n\t"
                 "add %%esi, %%esp"
                 : "+a"(routine), "+d"(words), "+c"(count), "+D"(litterWords), "=&S"(unremoved)
                 : [litter] "i"(litter)
                 : "memory", "cc");
    Demand(unremoved == 0, "a routine removes its own arguments from the stack");
    return reinterpret_cast<uint32_t>(routine);
}

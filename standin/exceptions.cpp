// The platform's structured exceptions on Linux: the chain of guarded frames, raising, and the compiler's handler.
#include "standin/exceptions.h"
#include "platform/platform.h"
#include "standin/demands.h"

#include <asm/ldt.h>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

struct ExceptionRecord {
    uint32_t code;
    uint32_t flags;
    const void* filterView[2];  // the addresses of this record and of a context, which nobody here reads
};
constexpr uint32_t Unwinding = 2 | 4;

// What guarded code puts on its stack and links into the chain of its thread.
struct Frame {
    Frame* next;
    int (*handler)(ExceptionRecord*, Frame*, void* context, void* dispatcher);  // returns 1 to pass the exception on
};
Frame* const endOfChain = reinterpret_cast<Frame*>(-1);

// The library reaches this very word as fs:[0].
thread_local Frame* chain;

void UnwindTo(Frame* target, ExceptionRecord* record) {
    record->flags |= 2;
    while (chain != target) {
        chain->handler(record, chain, nullptr, nullptr);
        chain = chain->next;
    }
}

// ---- Guarded regions of the library, as the compiler lays them out

struct Scope {
    int outer;
    void* filter;  // null marks a __finally
    void* handler;
};

struct CompilerFrame : Frame {
    const Scope* scopes;
    int level;  // the innermost region that is active, or Outside

    void* Base() { return this + 1; }  // ebp of the guarded function
};
static_assert(sizeof(CompilerFrame) == 16);
constexpr int Outside = -1;

// Filters and __finally blocks use the frame of the function that they stand in.
int CallInFrame(void* routine, void* base) {
    int result;
    asm volatile("push %%ebp\n\t"
                 "mov %%ecx, %%ebp\n\t"
                 "call *%%eax\n\t"
                 "pop %%ebp"
                 : "=a"(result), "+c"(base)
                 : "a"(routine)
                 : "ebx", "edx", "esi", "edi", "memory", "cc");
    return result;
}

// The handler takes the function's stack pointer from its frame.
[[noreturn]] void ContinueInFrame(void* handler, void* base) {
    asm volatile("mov %%ecx, %%ebp\n\t"
                 "jmp *%%eax"
                 :
                 : "a"(handler), "c"(base)
                 : "memory");
    __builtin_unreachable();
}

// The level is left before its block runs, so that an exception in the block is the outer regions' affair.
void RunFinallyBlocks(CompilerFrame* frame, int lastLevel) {
    while (frame->level != lastLevel) {
        const Scope& scope = frame->scopes[frame->level];
        frame->level = scope.outer;
        if (!scope.filter) CallInFrame(scope.handler, frame->Base());
    }
}

// ---- Guarded calls of this program

struct GuardedCall : Frame {
    jmp_buf place;
};

int LeaveGuardedCall(ExceptionRecord* record, Frame* frame, void*, void*) {
    if (record->flags & Unwinding) return 1;
    UnwindTo(frame, record);
    longjmp(static_cast<GuardedCall*>(frame)->place, record->code);
}

}  // namespace

extern "C" int _except_handler3(ExceptionRecord* record, CompilerFrame* frame, void*, void*) {
    if (record->flags & Unwinding) {
        RunFinallyBlocks(frame, Outside);
        return 1;
    }
    reinterpret_cast<const void**>(frame)[-1] = record->filterView;

    for (int level = frame->level; level != Outside; level = frame->scopes[level].outer) {
        const Scope& scope = frame->scopes[level];
        int verdict = scope.filter ? CallInFrame(scope.filter, frame->Base()) : 0;
        Demand(verdict >= 0, "no filter resumes behind an exception of the runtime");
        if (verdict == 0) continue;
        UnwindTo(frame, record);
        RunFinallyBlocks(frame, level);
        frame->level = scope.outer;
        ContinueInFrame(scope.handler, frame->Base());
    }
    return 1;
}

void PrepareThread() {
    chain = endOfChain;
    // A new thread inherits the selector of the one that started it, with a descriptor of its own behind it.
    uint16_t selector;
    asm("mov %%fs, %0" : "=r"(selector));
    user_desc area = {};
    area.entry_number = selector ? selector >> 3 : -1;
    area.base_addr = reinterpret_cast<uintptr_t>(&chain);
    area.limit = 0xFFFFF;
    area.limit_in_pages = 1;
    area.seg_32bit = 1;
    area.useable = 1;
    if (syscall(SYS_set_thread_area, &area) != 0) {
        perror("cannot give the thread its exception chain");
        abort();
    }
    selector = area.entry_number * 8 + 3;
    asm volatile("mov %0, %%fs" : : "r"(selector));
}

void Raise(uint32_t code) {
    ExceptionRecord record = {code, 0, {&record, nullptr}};
    for (Frame* frame = chain; frame != endOfChain; frame = frame->next) {
        frame->handler(&record, frame, nullptr, nullptr);
    }
    fprintf(stderr, "exception 0x%08X was raised where nothing handles it\n", code);
    abort();
}

uint32_t CallGuarded(void (*body)(void* context), void* context) {
    GuardedCall call;
    call.next = chain;
    call.handler = LeaveGuardedCall;
    uint32_t code = setjmp(call.place);
    if (code == 0) {
        chain = &call;
        body(context);
    }
    chain = call.next;
    return code;
}

void __stdcall RpcRaiseException(uint32_t code) { Raise(code); }

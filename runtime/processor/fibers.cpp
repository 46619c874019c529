// Host contexts: each has a stack of its own, one runs at a time.
#include "processor/scheduler.h"

#include <algorithm>
#include <cstdlib>
#include <ucontext.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

struct HostFiber {
    ucontext_t context;
    void* stack; // null: the host thread's own
    const void* stack_bottom;
    size_t stack_bytes;
    void (*entry)(void*);
    void* argument;
};

HostFiber* current_fiber;
HostFiber* main_fiber;

namespace {

constexpr u32 SMALLEST_STACK = 8192;

// The address sanitizer has to know which stack is in use.
HostFiber* switched_from;
#ifdef __SANITIZE_ADDRESS__
void leave_stack(HostFiber* to, void** fake_stack) {
    __sanitizer_start_switch_fiber(fake_stack, to->stack_bottom, to->stack_bytes);
}
void enter_stack(void* fake_stack) {
    __sanitizer_finish_switch_fiber(fake_stack, &switched_from->stack_bottom, &switched_from->stack_bytes);
}
#else
void leave_stack(HostFiber*, void**) {}
void enter_stack(void*) {}
#endif

void fiber_trampoline(u32 high, u32 low) {
    enter_stack(nullptr);
    auto* fiber = (HostFiber*)((uintptr_t)high << 32 | low);
    fiber->entry(fiber->argument);
    abort();
}

[[gnu::noinline]] bool make_context(HostFiber* fiber) {
    if (getcontext(&fiber->context)) return false;
    fiber->context.uc_stack.ss_sp = fiber->stack;
    fiber->context.uc_stack.ss_size = fiber->stack_bytes;
    fiber->context.uc_link = nullptr;
    const auto address = (uintptr_t)fiber;
    makecontext(&fiber->context, (void (*)())fiber_trampoline, 2, (u32)(address >> 32), (u32)address);
    return true;
}

} // namespace

HostFiber* psx_fiber_convert_thread() {
    if (!current_fiber) current_fiber = (HostFiber*)calloc(1, sizeof(HostFiber));
    return current_fiber;
}

HostFiber* psx_fiber_create(u32 stack_bytes, void (*entry)(void*), void* argument) {
    auto* fiber = (HostFiber*)calloc(1, sizeof(HostFiber));
    if (!fiber) return nullptr;
    fiber->stack_bytes = std::max(stack_bytes, SMALLEST_STACK);
    fiber->stack = malloc(fiber->stack_bytes);
    fiber->stack_bottom = fiber->stack;
    fiber->entry = entry;
    fiber->argument = argument;
    if (fiber->stack && make_context(fiber)) return fiber;
    psx_fiber_destroy(fiber);
    return nullptr;
}

void psx_fiber_switch(HostFiber* to) {
    HostFiber* from = current_fiber;
    if (!to || to == from) return;
    current_fiber = to;
    switched_from = from;
    void* fake_stack = nullptr;
    leave_stack(to, &fake_stack);
    swapcontext(&from->context, &to->context);
    enter_stack(fake_stack);
}

void psx_fiber_destroy(HostFiber* fiber) {
    if (!fiber) return;
    free(fiber->stack);
    free(fiber);
}

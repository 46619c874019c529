// The guest run loop: finds the BIOS kernel's current thread in guest memory, loads its registers and enters
// guest code. Thread switches and state loads unwind to it. Threads run either all on the loop's own stack
// ("HLE") or each on a host fiber ("LLE").
#pragma once

#include "board/bios.h"
#include "processor/recompiled/native_overlays.h"
#include <setjmp.h>

C_LINKAGE_BEGIN

enum SchedulerState { SCHEDULER_RUN, SCHEDULER_SWITCHED, SCHEDULER_RESUME_AT, SCHEDULER_ENDED };

// Every unwind jumps here with 1, after setting scheduler_state; each fiber has its own place.
extern jmp_buf scheduler_jmp;
extern u32 scheduler_state;
extern u32 scheduler_resume_pc;
extern u32 scheduler_return_tcb; // thread to go back to when the dispatched code returns

void psx_scheduler_run(CpuContext* ctx);
void scheduler_run_thread(CpuContext* ctx, u32 pc); // one on a fiber of its own
void resume_after_state_restore(u32 pc) __attribute__((noreturn));
void scheduler_go_on_at(u32 pc)
    __attribute__((noreturn)); // drops what runs and goes on with the registers as they are

void save_context_to_tcb(CpuContext* ctx, u32 tcb, u32 resume_pc);
u32 restore_context_from_tcb(CpuContext* ctx, u32 tcb); // the pc to run
void set_current_tcb(CpuContext* ctx, u32 tcb);
u32 current_tcb(CpuContext* ctx);
int tcb_valid(CpuContext* ctx, u32 tcb);
u32 tcb_checked_status(CpuContext* ctx, u32 tcb);
int pc_is_dispatchable(u32 pc);
void scheduler_enter_current_thread(void)
    __attribute__((noreturn)); // unwinds to the loop, which loads the thread

int hle_scheduler_enabled(void);
int hle_scheduler_set_default(int on);

u8 restored_this_frame_get(void);
void restored_this_frame_clear(void);

typedef struct HostFiber HostFiber;

typedef struct BiosThreadFiber {
    u32 tcb;
    HostFiber* fiber;
    HostFiber* return_fiber;
    u32 return_tcb;
    CpuContext* context;
    i32 in_use;
    i32 owns_fiber;
    i32 finished;
} BiosThreadFiber;

extern HostFiber* current_fiber;
extern HostFiber* main_fiber;

HostFiber* psx_fiber_convert_thread(void);
HostFiber* psx_fiber_create(u32 stack_bytes, void (*entry)(void*), void* argument);
void psx_fiber_switch(HostFiber* to);
void psx_fiber_destroy(HostFiber* fiber);
u32 psx_fiber_stack_bytes(void);
BiosThreadFiber* bios_thread_fiber_find(u32 tcb);
BiosThreadFiber* bios_thread_fiber_alloc(void);
void thread_fiber_entry(void* record); // a BiosThreadFiber
// Runs the thread `to` on its fiber. Returns when somebody switches back to `from`, with the pc to go on at.
u32 thread_fiber_change(CpuContext* ctx, u32 from, u32 to);

C_LINKAGE_END

// The "LLE" scheduler mode: every guest thread runs on a host fiber, and a change of thread swaps the
// fibers. The thread's registers still travel through its record in guest memory, which guest code may
// have changed meanwhile.
#include "base/environment.h"
#include "board/bios.h"
#include "bus/capture.h"
#include "processor/exception_entries.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/native_overlays.h"
#include "processor/recompiled/overlay_diff.h"
#include "processor/scheduler.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

BiosThreadFiber bios_thread_fibers[32];

BiosThreadFiber* find_or_alloc(u32 tcb) {
    BiosThreadFiber* record = bios_thread_fiber_find(tcb);
    return record ? record : bios_thread_fiber_alloc();
}

void adopt_main_fiber() {
    if (main_fiber) return;
    main_fiber = psx_fiber_convert_thread();
    if (!main_fiber) crash_note_and_halt("psx_fiber_convert_thread failed");
}

void record_caller(CpuContext* ctx, BiosThreadFiber* record, u32 tcb) {
    record->tcb = tcb;
    record->fiber = current_fiber;
    record->context = ctx;
    record->owns_fiber = current_fiber != main_fiber;
    record->finished = tcb_checked_status(ctx, tcb) == TCB_FREE; // a thread that has closed itself
}

void prepare_target(CpuContext* ctx, BiosThreadFiber* record, u32 tcb) {
    if (record->fiber && !record->finished) return;
    if (record->owns_fiber && record->fiber != current_fiber) psx_fiber_destroy(record->fiber);
    record->tcb = tcb;
    record->context = ctx;
    record->owns_fiber = 1;
    record->finished = 0;
    record->fiber = psx_fiber_create(psx_fiber_stack_bytes(), thread_fiber_entry, record);
    if (!record->fiber) crash_note_and_halt("psx_fiber_create failed for BIOS thread");
}

// A data-shard capture that spans two threads is worthless.
void poison_data_shard() {
    if (!datashard_poison.armed || datashard_poison.poisoned) return;
    datashard_poison.poisoned = 1;
    datashard_poison.count++;
    datashard_poison.key = datashard_poison.capture_key;
    datashard_poison.by_thread_switch++;
}

} // namespace

u32 psx_fiber_stack_bytes() {
    static const i32 kilobytes = env_decimal("PSX_FIBER_STACK_KB", 1024);
    return (u32)std::clamp(kilobytes, 256, 1 << 20) * 1024;
}

BiosThreadFiber* bios_thread_fiber_find(u32 tcb) {
    for (BiosThreadFiber& record : bios_thread_fibers)
        if (record.in_use && record.tcb == tcb) return &record;
    return nullptr;
}

BiosThreadFiber* bios_thread_fiber_alloc() {
    for (BiosThreadFiber& record : bios_thread_fibers) {
        if (record.in_use) continue;
        record = {};
        record.in_use = 1;
        return &record;
    }
    crash_note_and_halt("BIOS thread fiber table full");
}

u32 thread_fiber_change(CpuContext* ctx, u32 from, u32 to) {
    poison_data_shard();
    adopt_main_fiber();
    BiosThreadFiber* caller = find_or_alloc(from);
    record_caller(ctx, caller, from);
    BiosThreadFiber* target = find_or_alloc(to);
    prepare_target(ctx, target, to);
    target->return_fiber = caller->fiber;
    target->return_tcb = from;

    const HostNesting outer = host_nesting;
    const u32 resume = std::exchange(dirty_resume, 0), site = std::exchange(dirty_resume_site, 0);
    jmp_buf unwind;
    memcpy(unwind, scheduler_jmp, sizeof unwind);
    host_nesting = {};
    set_current_tcb(ctx, to);
    psx_fiber_switch(target->fiber);
    memcpy(scheduler_jmp, unwind, sizeof unwind);
    host_nesting = outer;
    dirty_resume = resume;
    dirty_resume_site = site;
    if (exception_switch_back && current_fiber == exception_fiber) {
        const u32 reason = exception_switch_back;
        exception_switch_back = 0;
        native_overlay_unwind_check(exception_epoch);
        longjmp(checkpoint_jmp, (int)reason);
    }
    set_current_tcb(ctx, from);
    return restore_context_from_tcb(ctx, from);
}

void thread_fiber_entry(void* argument) {
    auto* record = (BiosThreadFiber*)argument;
    CpuContext* ctx = record->context;
    const u32 pc = restore_context_from_tcb(ctx, record->tcb);
    if (pc) scheduler_run_thread(ctx, pc);
    record->finished = 1;
    psx_fiber_switch(record->return_fiber);
    crash_note_and_halt("BIOS thread fiber returned with no scheduler target");
}

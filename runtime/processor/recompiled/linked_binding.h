// What generated code calls when it is linked into the program: the runtime by name, the
// support routines inlined.
#pragma once

#define CALLED_FORMS

#include "base/host_services.h"
#include "board/bios.h"
#include "bus/instruction_cache.h"
#include "geometry/gte.h"
#include "geometry/precision_geometry.h"
#include "processor/direct_calls.h"
#include "processor/dispatch.h"
#include "processor/exception_entries.h"
#include "processor/game_entry.h"
#include "processor/hooks.h"
#include "processor/interpreter_sites.h"
#include "processor/interrupt_poll.h"
#include "processor/pipeline_timing.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/instruction_support.h"
#include "processor/recompiled/straight_code.h"

SUPPORT_ROUTINE void enter_function(u32 key) {
    gen_call_depth++;
    current_function_pc = key;
}

SUPPORT_ROUTINE void exit_function(void) { end_generated_code(); }

SUPPORT_ROUTINE void poll(CpuContext* ctx) { psx_checkpoint(ctx); }

SUPPORT_ROUTINE void begin_dispatch(void) { refresh_plain_timing(); }
SUPPORT_ROUTINE void interrupts_changed(void) { refresh_plain_timing(); }

FORM_ROUTINE void hilo_busy(CpuContext* ctx, u32 cycles) {
    flush_cycles();
    ctx->hilo_ready_cycle = cycle_counter + cycles;
}

SUPPORT_ROUTINE void begin_store(u32 pc, u32 address) {
    (void)address;
    store_pc = pc;
}

// Code of a library asks through the layer that knows who called it.
SUPPORT_ROUTINE void full_poll(CpuContext* ctx, u32 target) {
#ifdef OVERLAY_CODE
    runtime_table->psx_native_irq_poll_at(ctx, target);
#else
    const u32 outer = checkpoint_target_pc;
    checkpoint_target_pc = target;
    psx_checkpoint(ctx);
    checkpoint_target_pc = outer;
#endif
}

FORM_ROUTINE void poll_at(CpuContext* ctx, u32 target) {
    if (quiet_poll(pending_cycles) || psx_quiet_poll(ctx, pending_cycles)) {
        pending_cycles = 0;
        return;
    }
    flush_cycles();
    if (cycle_counter >= next_event_deadline) charge_cycles(0); // straight code has brought it there
    full_poll(ctx, target);
    refresh_plain_timing(); // host code ran, or an interrupt
}

FORM_ROUTINE void poll_after(CpuContext* ctx, u32 spent, u32 target) {
    if (psx_quiet_poll(ctx, spent)) return;
    charge_cycles(spent); // the devices may be due
    poll_at(ctx, target);
}

SUPPORT_ROUTINE void leave_after(CpuContext* ctx, u32 spent, u32 target) {
    if (!quiet_poll(spent)) poll_after(ctx, spent, target);
    ctx->resume_pc = target;
}

// The compiled function at `target`, of the game or of loaded code, when it may be called as a host function
// `spent` cycles after the last ones that the clock knows. Null: the dispatcher has to look, or the stack has
// grown so far that everybody returns.
INLINED const GameEntryRecord* callable(u32 spent, u32 target) {
    const u32 word = (target - 0x80000000) / 4;
    if (UNLIKELY((char*)__builtin_frame_address(0) < call_stack_end)) call_limit = 0;
    if (UNLIKELY(cycle_counter + spent >= call_limit || word >= DIRECT_WORDS || target % 4)) return 0;
    return direct_entries[word];
}

INLINED int same_stack(const CpuContext* ctx) { return LIKELY((ctx->gpr[29] ^ last_function_sp) <= 0xFFFF); }

INLINED void pass_poll(u32 spent) {
    cycle_counter += spent;
    fast_m++;
}

// Polls and the trace are those of a call through the dispatcher.
INLINED void call_function(CpuContext* ctx, GeneratedFunction* function, u32 resume_pc, u32 pc) {
    EntryTraceRecord* const trace = &entry_trace.records[entry_trace.sequence++ % ENTRIES_TRACED];
    trace->cycle = cycle_counter;
    trace->pc = pc;
    trace->ra = ctx->gpr[31];
    trace->sp = ctx->gpr[29];
    fast_m++;
    ctx->resume_pc = resume_pc;
    function(ctx);
}

// The function that was called has led to others, or something has happened meanwhile.
FORM_ROUTINE int lead_back(CpuContext* ctx, u32 next) {
    while (ctx->resume_pc != next) {
        const u32 pc = ctx->resume_pc;
        const GameEntryRecord* const entry = callable(0, pc);
        if (!entry || !same_stack(ctx)) return 0;
        call_function(ctx, entry->function, entry->resume_pc, pc);
    }
    if (!call_limit) return 0;
    fast_m++;
    ctx->resume_pc = 0;
    return 1;
}

// 1: the function has come back to `next`. 0: the caller returns, too, and resume_pc holds where to go on.
INLINED int call_compiled(CpuContext* ctx, u32 spent, u32 target, u32 next) {
    const GameEntryRecord* const entry = callable(spent, target);
    if (UNLIKELY(!entry || !same_stack(ctx))) {
        leave_after(ctx, spent, target);
        return 0;
    }
    pass_poll(spent);
    call_function(ctx, entry->function, entry->resume_pc, target);
    if (UNLIKELY(ctx->resume_pc != next || !call_limit)) return lead_back(ctx, next);
    fast_m++;
    ctx->resume_pc = 0;
    return 1;
}

#define psx_rfe_unwind(ctx) (rfe_seen ? psx_rfe_unwind(ctx) : (void)0)
#define dispatch_depth host_nesting.dispatch_depth

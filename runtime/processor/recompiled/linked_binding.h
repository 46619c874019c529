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

// Calls a compiled function of the game or of loaded code, and what it jumps to. 1: that has come back to
// `next`. 0: the caller returns, too, and resume_pc holds where to go on.
FORM_ROUTINE int call_compiled(CpuContext* ctx, u32 spent, u32 target, u32 next) {
    if (UNLIKELY((char*)__builtin_frame_address(0) < call_stack_end)) call_limit = 0; // everybody returns
    if (UNLIKELY(cycle_counter + spent >= call_limit)) {
        leave_after(ctx, spent, target);
        return 0;
    }
    cycle_counter += spent;
    fast_m++;
    ctx->resume_pc = target;
    do {
        const u32 pc = ctx->resume_pc, word = (pc - 0x80000000) / 4, sp = ctx->gpr[29];
        const GameEntryRecord* const entry = word < DIRECT_WORDS && pc % 4 == 0 ? direct_entries[word] : 0;
        if (UNLIKELY(!entry || (sp ^ last_function_sp) > 0xFFFF)) return 0;
        EntryTraceRecord* const trace = &entry_trace.records[entry_trace.sequence++ % ENTRIES_TRACED];
        trace->cycle = cycle_counter;
        trace->pc = pc;
        trace->ra = ctx->gpr[31];
        trace->sp = sp;
        ctx->resume_pc = entry->resume_pc;
        entry->function(ctx);
        if (LIKELY(ctx->resume_pc == next)) {
            if (UNLIKELY(!call_limit)) return 0; // something has happened meanwhile
            ctx->resume_pc = 0;
            return 1;
        }
    } while (cycle_counter < call_limit);
    return 0;
}

#define psx_rfe_unwind(ctx) (rfe_seen ? psx_rfe_unwind(ctx) : (void)0)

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

// Where the host's stack stands.
#if defined(__x86_64__) && !defined(__TINYC__)
register char* host_stack __asm__("rsp");
#elif defined(__aarch64__) && !defined(__TINYC__)
register char* host_stack __asm__("sp");
#else
#define host_stack ((char*)__builtin_frame_address(0))
#endif

// Whether a compiled function may call another one as a host function. The dispatcher has to look otherwise,
// or the stack has grown so far that everybody returns.
INLINED int may_call(u64 time) {
    if (UNLIKELY(host_stack < call_stack_end)) call_limit = 0;
    return LIKELY(time < call_limit);
}

// The same for one that the caller knows. Where code was loaded, another one may stand by now.
INLINED int may_call_known(u64 time, GeneratedFunction* function, u32 target) {
    return may_call(time) && LIKELY(direct_functions[(target - 0x80000000) / 4] == function);
}

INLINED int same_stack(const CpuContext* ctx) { return LIKELY((ctx->gpr[29] ^ last_function_sp) <= 0xFFFF); }

// What the dispatcher notes of each function.
INLINED void trace_entry(const CpuContext* ctx, u64 now, u64 traced, u32 pc, u32 ra) {
    EntryTraceRecord* const trace = &entry_trace.records[traced % ENTRIES_TRACED];
    entry_trace.sequence = traced + 1;
    trace->cycle = now;
    trace->pc = pc;
    trace->ra = ra;
    trace->sp = ctx->gpr[29];
}

// A function's end when no load is under way; counts the poll of whoever goes on there as well.
INLINED u32 leave_quietly(CpuContext* ctx, u64 now, u32 polls, u32 spent, u32 target) {
    if (UNLIKELY(now + spent >= call_limit)) {
        TELL_TIME(0);
        leave_after(ctx, spent, target);
        return 0;
    }
    cycle_counter = now + spent;
    fast_m += polls + 2;
    return target;
}

INLINED void note_answer(CpuContext* ctx, u32 next) {
    if (!next) return;
    ctx->resume_pc = next;
    fast_m--; // nobody has gone on there yet
}

// The function as all others call it: resume_pc tells where to start, and afterwards where to go on.
INLINED void run_code(CpuContext* ctx, GeneratedCode* code) {
    const u32 start = ctx->resume_pc;
    ctx->resume_pc = 0;
    note_answer(ctx, code(ctx, start, 0, 0, 0));
}

// The function that was called has led to others, or something has happened meanwhile.
FORM_ROUTINE int lead_back(CpuContext* ctx, u32 answer, u32 next) {
    note_answer(ctx, answer);
    while (ctx->resume_pc != next) {
        const u32 pc = ctx->resume_pc, word = (pc - 0x80000000) / 4;
        const GameEntryRecord* const entry =
            may_call(cycle_counter) && word < DIRECT_WORDS && pc % 4 == 0 ? direct_entries[word] : 0;
        if (!entry || !same_stack(ctx)) return 0;
        trace_entry(ctx, cycle_counter, entry_trace.sequence, pc, ctx->gpr[31]);
        fast_m++;
        ctx->resume_pc = entry->resume_pc;
        entry->function(ctx);
    }
    if (!call_limit) return 0;
    fast_m++;
    ctx->resume_pc = 0;
    return 1;
}

// 1: the function has come back to `next`. 0: the caller returns, too, and resume_pc holds where to go on.
INLINED int comes_back(CpuContext* ctx, u32 answer, u32 next) {
    if (UNLIKELY(answer || ctx->resume_pc != next || !call_limit)) return lead_back(ctx, answer, next);
    fast_m++;
    ctx->resume_pc = 0;
    return 1;
}

// The same for a function that shows only now.
FORM_ROUTINE int call_compiled(CpuContext* ctx, u32 spent, u32 target, u32 next) {
    const u32 word = (target - 0x80000000) / 4;
    const GameEntryRecord* const entry =
        may_call(cycle_counter + spent) && word < DIRECT_WORDS && target % 4 == 0 ? direct_entries[word] : 0;
    if (UNLIKELY(!entry || !same_stack(ctx))) {
        leave_after(ctx, spent, target);
        return 0;
    }
    cycle_counter += spent;
    fast_m += 2;
    trace_entry(ctx, cycle_counter, entry_trace.sequence, target, ctx->gpr[31]);
    ctx->resume_pc = entry->resume_pc;
    entry->function(ctx);
    return comes_back(ctx, 0, next);
}

#define psx_rfe_unwind(ctx) (rfe_seen ? psx_rfe_unwind(ctx) : (void)0)
#define dispatch_depth host_nesting.dispatch_depth

// The interpreter in place of a compiled block while an interrupt is due inside it.
#include "processor/precise_slices.h"

#include "base/environment.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "processor/dispatch.h"
#include "processor/interpreter_calls.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"

#include <algorithm>

i32 precise_slice_enabled;
PreciseSliceStats precise_slice_stats;

static bool interrupt_pending(CpuContext* ctx) {
    psx_flush_cycles(); // devices raise their interrupts when the clock reaches them
    const u32 sr = ctx->cop0[COP0_SR];
    const u32 software = sr & ctx->cop0[COP0_CAUSE] & CAUSE_SOFTWARE;
    const u32 pending = i_stat & i_mask;
    return !exception_state && sr & SR_IEC && (software || (pending && sr & SR_IM2));
}

// The poll would take it now. Right behind another one it doesn't.
static bool interrupt_waiting(CpuContext* ctx) {
    return interrupt_pending(ctx) && cycle_counter >= irq_recheck_deadline;
}

// Where compiled code, or somebody else, takes over again.
static bool dispatchable(u32 pc) {
    return !game_code_range_contains(pc) || psx_ram_code_dirty(pc) || game_entry_exact(pc);
}

// The poll before the instruction at `pc`.
static u32 take_interrupt(CpuContext* ctx, u32 pc) {
    precise_slice_stats.interrupts++;
    precise_slice_stats.last_poll = {pc, i_stat, i_mask, ctx->cop0[COP0_SR]};
    const u32 resume = dirty_resume, site = dirty_resume_site;
    ctx->resume_pc = pc;
    dirty_resume = pc;
    dirty_resume_site = RESUME_PRECISE_SLICE;
    psx_checkpoint(ctx);
    dirty_resume = resume;
    dirty_resume_site = site;
    return ctx->resume_pc ? ctx->resume_pc : pc;
}

struct SliceEnd {
    u32 pc;
    SliceExit reason;
};

static SliceEnd run_slice(CpuContext* ctx, u32 pc) {
    bool interrupted = false;
    const auto interrupt_ends_slice = [&] {
        if (interrupted || !interrupt_waiting(ctx)) return false;
        pc = take_interrupt(ctx, pc);
        interrupted = true;
        return dispatchable(pc);
    };
    for (u32& i = precise_slice_stats.iterations = 0; i < 200000; i++) {
        if (interrupt_ends_slice()) return {pc, SLICE_DISPATCHABLE};
        u32 next;
        interp_fault.raised = 0;
        interp_instruction_count++;
        const int moved = psx_interp_step(ctx, pc, interp_fetch(pc), &next);
        if (interp_fault.raised) return {pc, SLICE_FAULT};
        pc = moved ? ctx->resume_pc : next;
        if (resume_latch) return {pc, SLICE_RESUME_LATCH};
        if (interrupt_ends_slice()) return {pc, SLICE_DISPATCHABLE};
        if ((moved || interrupted) && dispatchable(pc)) return {pc, SLICE_DISPATCHABLE};
    }
    return {pc, SLICE_LIMIT};
}

static bool interrupt_due_within(CpuContext* ctx, u32 instructions) {
    static const bool always = env_text("PSX_PRECISE_ALWAYS") && *env_text("PSX_PRECISE_ALWAYS") == '1';
    static const u32 margin = std::max(env_decimal("PSX_PRECISE_MARGIN", 0), 0);
    const u64 reach = (u64)instructions + margin;
    if (always || (interrupt_pending(ctx) && cycle_counter + reach >= irq_recheck_deadline)) return true;
    if (cycle_counter + reach < next_event_deadline) return false; // no device does anything until then
    return cycles_to_next_irq_event() <= reach;
}

int psx_precise_slice(CpuContext* ctx, u32 block_pc, u32 instructions, int force) {
    if (!precise_slice_enabled || precise_slice_active || exception_state) return 0;
    if (!force && !interrupt_due_within(ctx, instructions)) return 0;
    const RunningCode outer = host_nesting.running;
    interp_active = 1;
    exec_context_tag = 1;
    precise_slice_active = 1;
    precise_slice_stats.slices++;
    precise_slice_stats.entry_pc = block_pc;
    precise_slice_stats.entry_word = interp_fetch(block_pc);

    const SliceEnd end = run_slice(ctx, block_pc);

    interp_commit_load(ctx);
    precise_slice_stats.exit_pc = end.pc;
    precise_slice_stats.exit_reason = end.reason;
    precise_slice_stats.exit_dispatchable = dispatchable(end.pc);
    precise_slice_stats.exit_rewritten = psx_ram_code_dirty(end.pc);
    precise_slice_stats.exit_in_game = game_code_range_contains(end.pc);
    ctx->resume_pc = end.pc;
    host_nesting.running = outer;
    return 1;
}

/*
 * Decides when generated code may take its short ways, and polls for interrupts at little cost
 * while nothing is due. refresh_plain_timing folds many switches of the runtime into plain_timing
 * and plain_stores, so it has to run again after one of them changes. psx_quiet_poll relies on
 * plain_timing and moves the clock, the poll count and quiet_limit forward.
 */
#include "processor/recompiled/generated_module.h"

#include "board/trace_rings.h"
#include "bus/bus_watch.h"
#include "bus/capture.h"
#include "bus/cycle_clock.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "bus/quiet_stack.h"
#include "bus/shadow_tape.h"
#include "processor/idle_skip.h"
#include "processor/interrupt_poll.h"
#include "processor/load_delay.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/instruction_support.h"

u64 dispatch_count;
i32 resume_latch;
u64 resume_latch_sets;
u64 resume_latch_clears;
u64 redispatch_count;

i32 generated_code_linked;

static int shadows_left_behind(const CpuContext* ctx) {
    u32 all = 0;
    // The register now in overlap may have a countdown; one under any other number is a leftover
    // that straight code would miss.
    for (u32 reg = 0; reg < NO_LOAD_REG; reg++)
        all |= reg == ctx->load_overlap_reg ? 0 : ctx->load_countdown[reg];
    return all || leaves_shadow_behind(ctx);
}

void refresh_plain_timing(void) {
    const int timing =
        psx_load_delay_enabled() && icache_enabled > 0 && clock_percent <= 100 && poll_proof_cycles <= 0;
    const int stepped =
        conservative_event_step || shadow_replay_active || in_event_processing || precise_slice_enabled;
    const int watched =
        shadow_state || datashard_recording || external_cycle_accumulator || idle_skip_enabled();
    // While the cache is isolated, stores mustn't reach RAM, so they can't be plain.
    plain_stores = !thread_trace_enabled && !store_value_armed &&
                   (!current_ctx || (current_ctx->write32 == psx_write32 &&
                                     !(current_ctx->cop0[COP0_SR] & SR_ISOLATE_CACHE)));
    if (!plain_stores) forget_quiet_stack();
    plain_timing = timing && !stepped && !watched && !switch_pending &&
                   !(current_ctx && shadows_left_behind(current_ctx));
    end_quiet_time();
}

// Cause shows every interrupt that waits. Handlers aren't interrupted before they allow it.
static int interrupts_quiet(const CpuContext* ctx) {
    // Inside a handler only the enable bit counts; outside, a waiting interrupt refuses the quiet
    // way even if SR masks it.
    return exception_state ? !(ctx->cop0[COP0_SR] & SR_IEC)
                           : !(ctx->cop0[COP0_CAUSE] & (CAUSE_IP2 | CAUSE_SOFTWARE));
}

int psx_quiet_poll(const CpuContext* ctx, u32 spent) {
    enum { SPARE_POLLS = 64 }; // code polls less than once a cycle, but for short rows
    const u64 now = cycle_counter + spent;
    const u32 until_service = QUIET_POLLS - 1 - fast_m % QUIET_POLLS;
    if (!plain_timing || now >= next_event_deadline || !until_service || !interrupts_quiet(ctx)) return 0;
    fast_m++;
    cycle_counter = now;
    if (until_service > SPARE_POLLS) {
        // With fast_m at 100, 16283 polls remain, so the limit is at most 16219 cycles ahead. In
        // the last 64 polls it is no longer extended.
        const u64 service = now + until_service - SPARE_POLLS;
        quiet_limit = service < next_event_deadline ? service : next_event_deadline;
    }
    return 1;
}

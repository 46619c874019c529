// The inlined way to the clock, for code that charges all the time.
#pragma once

#include "base/compiler_hints.h"
#include "bus/cycle_clock.h"
#include "bus/shadow_tape.h"

// Adds cycles to the clock now, the pending ones first.
SUPPORT_ROUTINE void charge_cycles(u32 n) {
    const u32 pending = pending_cycles;
    if (pending) {
        pending_cycles = 0;
        pending_batch_limit = 0;
        if (n + pending < n) { // both together don't fit 32 bits
            cycle_counter += pending;
            if (!in_event_processing && cycle_counter >= next_event_deadline) run_due_events();
        } else {
            n += pending;
        }
    }
    if (conservative_event_step || shadow_replay_active) {
        psx_advance_cycles(n);
        return;
    }
    if (in_event_processing) {
        cycle_counter += n;
        return;
    }
    if (clock_percent > 100) {
        const u64 scaled = (u64)n * 100 + (u32)clock_percent_remainder;
        clock_percent_remainder = (i32)(scaled % clock_percent);
        n = (u32)(scaled / clock_percent);
        if (n == 0) return;
    }
    cycle_counter += n;
    if (cycle_counter >= next_event_deadline) run_due_events();
}

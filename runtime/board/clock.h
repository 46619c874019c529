// The console's one clock, as a number: 33,868,800 cycles a second. bus/cycle_clock moves it on and lets
// the devices follow.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

#define GUEST_CYCLES_PER_SECOND 33868800u

// What every poll and every charge looks at stands together, in two cache lines.
#define HOT_STATE __attribute__((section("machine_hot_state")))

extern u64 cycle_counter;               // committed cycles
extern u32 pending_cycles;              // charged, not yet committed
extern u32 pending_batch_limit;         // outside generated code pending cycles are committed at this many
extern u32* external_cycle_accumulator; // null when unused; its value counts as charged time
extern u64 next_event_deadline;         // 0 = run the devices at the next commit
extern u64 quiet_limit;       // before it compiled code only counts its polls: they have nothing to do
extern u64 direct_limit;      // before it compiled functions lead on to each other, nobody looks at each
extern u64 call_limit;        // before it they even call each other as functions of the host
extern u64 events_done_cycle; // the devices stand here
extern i32 in_event_processing;
extern u32 clock_percent; // above 100 the CPU runs faster than the devices
extern i32 clock_percent_remainder;
extern i32 conservative_event_step;

// What was known of the time ahead holds no more: the next poll and the dispatcher look anew.
static inline void end_quiet_time(void) { quiet_limit = direct_limit = call_limit = 0; }

static inline void set_event_deadline(u64 cycle) {
    next_event_deadline = cycle;
    end_quiet_time();
}

static inline u64 psx_current_cycle(void) {
    return cycle_counter + pending_cycles + (external_cycle_accumulator ? *external_cycle_accumulator : 0);
}

C_LINKAGE_END

// The machine's one clock: running code charges cycles, and the devices are caught up in one place when the
// clock reaches the next device event. 33,868,800 cycles a second.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

#define GUEST_CYCLES_PER_SECOND 33868800u
#define CYCLE_ACCUMULATOR_MAX 0x0FFFFFFFu

// What every poll and every charge looks at stands together, in two cache lines.
#define HOT_STATE __attribute__((section("machine_hot_state")))

extern u64 cycle_counter;               // committed cycles
extern u32 pending_cycles;              // charged, not yet committed
extern u32 pending_batch_limit;         // outside generated code pending cycles are committed at this many
extern u32* external_cycle_accumulator; // null when unused; its value counts as charged time
extern u64 next_event_deadline;         // 0 = run the devices at the next commit
extern u64 events_done_cycle;           // the devices stand here
extern i32 in_event_processing;
extern u32 clock_percent; // above 100 the CPU runs faster than the devices
extern i32 clock_percent_remainder;
extern i32 conservative_event_step;

void psx_flush_cycles(void);
void psx_charge_cycles(u32 cycles);
void psx_advance_cycles(u32 cycles);
void run_due_events(void);
// Brings the devices up to now; every device register access begins with it.
void schedule_next_event(void);
static inline u64 psx_current_cycle(void) {
    return cycle_counter + pending_cycles + (external_cycle_accumulator ? *external_cycle_accumulator : 0);
}
u32 psx_scale_cycles(u32 cycles);
int psx_replay_cycle_begin(u64 cycle);
u64 psx_replay_cycle_end(void);
void read_event_step_switch(void);
extern i32 idle_skip_default; // the game's choice; PSX_IDLE_SKIP wins
int idle_skip_enabled(void);
void psx_idle_skip(CpuContext* ctx, u32 poll_pc);
void psx_clock_reset(void);
void reset_cycle_state_after_restore(CpuContext* ctx);

C_LINKAGE_END

// The machine's one clock: running code charges cycles, and the devices are caught up in one place when the
// clock reaches the next device event. 33,868,800 cycles a second.
#pragma once

#include "base/types.h"
#include "board/clock.h"

C_LINKAGE_BEGIN

#define CYCLE_ACCUMULATOR_MAX 0x0FFFFFFFu

void psx_flush_cycles(void);
void psx_charge_cycles(u32 cycles);
void psx_advance_cycles(u32 cycles);
void run_due_events(void);
typedef struct EventClockStats {
    u64 catch_ups, cycles, steps; // of the devices, which a catch-up takes from event to event
    u64 deadlines, cycles_ahead; // how often the next event was looked for, and how far away all of them were
    u32 longest;                 // cycles of one catch-up; who reads it sets it back to 0
} EventClockStats;
extern EventClockStats event_clock_stats;
// Brings the devices up to now; every device register access begins with it.
void schedule_next_event(void);
// The same before a read: the known deadline stays, since looking changes nothing that is to come.
void catch_up_for_read(void);
// 1 = no device has had an event that isn't done; what changes with events alone can be read as it stands.
int no_event_since(void);
int psx_replay_cycle_begin(u64 cycle);
u64 psx_replay_cycle_end(void);
void read_event_step_switch(void);
void psx_clock_reset(void);
void clear_charges(void); // cycles not yet committed are forgotten

C_LINKAGE_END

// The three 16-bit timers at 0x1F801100: system clock, dot clock, horizontal blank or clock / 8, with an
// interrupt at a target or at the overflow.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

typedef struct RootCounter {
    u16 count;
    u32 mode;
    u16 target;
    u32 toggle_latch;
} RootCounter;

extern RootCounter root_counters[3];
extern u64 root_counter_interrupts[3]; // reached since the start, for the diagnostics
extern u32 root_counter_prescale[3];   // cycles already counted towards the next tick

u32 root_counter_read(u32 address);
void root_counter_write(u32 address, u32 value);
void root_counters_advance(u32 cycles);
// Cycles until the next interrupt of the counters that `mask` (in I_MASK's layout) selects.
u32 root_counters_cycles_to_event(u32 mask);
void root_counters_reset(void);
void root_counters_save(u16* count, u32* mode, u16* target, u32* toggle_latch, u32* prescale);
void root_counters_load(const u16* count, const u32* mode, const u16* target, const u32* toggle_latch,
                        const u32* prescale);

C_LINKAGE_END

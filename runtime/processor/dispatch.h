// Decides how a guest address is run that a BIOS module doesn't hold: as compiled game code, as a native
// overlay, through a mod's hook, or in the interpreter.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"
#include "board/execution.h"

C_LINKAGE_BEGIN

// 1: the target ran, and resume_pc holds the next pc (0 = nothing left). 0: not handled.
// `stop` is the guest return address at which an interpreted run ends (0 = none).
int psx_dispatch(CpuContext* ctx, u32 target, u32 stop);

// The compiled game's function for this exact address, unless the game's code has changed.
int dispatch_compiled_game(CpuContext* ctx, u32 target);

// For a target that nobody holds: interprets it when there is code in ROM or RAM. Results as above.
int dispatch_interpret_gap(CpuContext* ctx, u32 target);

int dispatch_in_progress(void);

// One bit per word of RAM: targets that reached the interpreter; beside it one bitmap per segment.
enum { RAM_WORD_BITMAP_WORDS = 0x800000 / 4 / 32 };
extern u32 dispatch_entry_bitmap[RAM_WORD_BITMAP_WORDS];
extern u32 dispatch_entry_segment_bitmaps[3][RAM_WORD_BITMAP_WORDS]; // KUSEG, KSEG0, KSEG1

typedef struct DispatchEntryStat {
    u64 entries;
    u64 instructions;
    u64 fresh_entries; // not caused by a redirect to the same pc
    u32 physical;
    u32 overlay_crc;
    u32 ra;
    u8 flags;
    u8 used;
} DispatchEntryStat;
DispatchEntryStat* dispatch_entry_stat(u32 target);            // null when its part of the table is full
u32 dispatch_busiest_entries(DispatchEntryStat* out, u32 max); // by instructions, the busiest first
u64 dispatch_instructions_from(u32 physical);                  // interpreted at this address and above

typedef struct DispatchCounters {
    u64 sentinel_dispatches;
    u64 sentinel_redirects;
    u64 interpreter_entries;
    u64 poll_redirects;
    u64 spaced_polls;
    u64 largest_poll_gap; // interpreted instructions between two polls
    u64 zero_resumes;
    u32 zero_resume_target, zero_resume_ra, zero_resume_exception, zero_resume_dirty; // of the first one
} DispatchCounters;
extern DispatchCounters dispatch_counters;

// Where the last poll that took an interrupt before a dispatch went on; a stray return to the
// sentinel goes there.
extern u32 sentinel_fallback_pc;

C_LINKAGE_END

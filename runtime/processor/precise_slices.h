// Precise mode: a compiled block in which an interrupt can become due is interpreted instead, so that the
// interrupt lands at its exact instruction.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 precise_slice_enabled;

// 0 = run the compiled block; 1 = it has been run here, resume_pc holds where to go on.
int psx_precise_slice(CpuContext* ctx, u32 block_pc, u32 instructions, int force);

enum SliceExit { SLICE_DISPATCHABLE = 1, SLICE_FAULT, SLICE_RESUME_LATCH, SLICE_LIMIT };

typedef struct PreciseSliceStats {
    u64 slices, interrupts;
    u32 entry_pc, entry_word;
    struct {
        u32 pc, i_stat, i_mask, sr;
    } last_poll;
    u32 exit_pc, exit_reason, iterations;
    i32 exit_dispatchable, exit_rewritten, exit_in_game;
} PreciseSliceStats;
extern PreciseSliceStats precise_slice_stats;

C_LINKAGE_END

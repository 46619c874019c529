// Lets a loop that only waits for an interrupt arrive there at once.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 idle_skip_default; // the game's choice; PSX_IDLE_SKIP wins
typedef struct IdleSkipStats {
    u64 jumps, cycles;
    u32 pc; // of the loop that waited last
} IdleSkipStats;
extern IdleSkipStats idle_skip_stats;
int idle_skip_enabled(void);
void psx_idle_skip(CpuContext* ctx, u32 poll_pc);
void reset_cycle_state_after_restore(CpuContext* ctx);

C_LINKAGE_END

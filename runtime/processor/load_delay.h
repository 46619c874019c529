// What a load costs and when its value counts as arrived: waits per memory region, and the bookkeeping of
// loads that leave the inline RAM path of generated code.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 load_delay_enabled; // -1 until PSX_LOAD_DELAY is read
extern i32 mmio_wait_enabled;  // -1 until PSX_MMIO_WAIT is read
extern i32 poll_proof_cycles;  // -1 until PSX_POLL_PROOF is read

int psx_load_delay_enabled(void);

// `mask`: the registers that the instruction names, bit r = register r. `rt`: where the load goes.
void psx_load_delay_step(CpuContext* ctx, u32 address, u32 size, u32 rt, u32 mask);
void psx_load_wait_states(CpuContext* ctx, u32 physical, u32 size, u32 base_cycles, u32 destination);

u32 psx_read32_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask);
u32 psx_read16_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask);
u32 psx_read8_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask);
u32 psx_read32_mmio_timed(CpuContext* ctx, u32 address);

C_LINKAGE_END

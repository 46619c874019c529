// Where the R3000A waits beyond its one cycle an instruction: multiplier and GTE.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

enum { DIVIDE_LATENCY = 37 };

u32 mult_latency_signed(i32 x);
u32 mult_latency_unsigned(u32 x);
u64 psx_hilo_busy(CpuContext* ctx, u32 cycles);
void psx_hilo_stall(CpuContext* ctx);
u64 psx_gte_busy(CpuContext* ctx, u32 cycles);
void psx_gte_stall(CpuContext* ctx);
void psx_gte_stall_move(CpuContext* ctx, u32 target_register);
u32 gte_op_cost(u32 command);
void psx_gte_command(CpuContext* ctx, u32 command);
// Loads, multiplier and GTE have nothing under way any more. A state doesn't hold the pipeline, so the
// machine that is saved settles it as the loaded one does: both go on in the same cycle.
void settle_pipeline(CpuContext* ctx);

C_LINKAGE_END

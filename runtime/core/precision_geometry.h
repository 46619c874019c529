// Sub-pixel positions that follow guest words from the geometry coprocessor to the renderer.
#pragma once

#include "core/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 pgxp_active; // 0: every operation below does nothing

void pgxp_cpu_load(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_store(CpuContext* ctx, u32 instruction, u32 address, u32 value);
void pgxp_cpu_alu(CpuContext* ctx, u32 instruction, u32 result, u32 rs_value, u32 rt_value);
void pgxp_cpu_hilo(CpuContext* ctx, u32 instruction, u32 hi, u32 lo);
void pgxp_cop2_transfer(CpuContext* ctx, u32 instruction, u32 value, u32 address);

C_LINKAGE_END

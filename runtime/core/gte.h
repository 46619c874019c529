// The geometry coprocessor: registers, commands and the register moves of guest code.
#pragma once

#include "core/cpu_context.h"

C_LINKAGE_BEGIN

void psx_gte_command(CpuContext* ctx, u32 command);
u32 psx_gte_read_data(CpuContext* ctx, u32 n);
u32 psx_gte_read_control(CpuContext* ctx, u32 n);
void psx_gte_write_data(CpuContext* ctx, u32 n, u32 value);
void psx_gte_write_control(CpuContext* ctx, u32 n, u32 value);
void gte_sync_derived_regs(CpuContext* ctx);

C_LINKAGE_END

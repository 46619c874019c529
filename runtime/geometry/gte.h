// The geometry coprocessor: commands, and the moves between its registers and the processor's. The registers
// live in CpuContext in a canonical form: 16-bit ones extended, derived ones up to date.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// The work alone; psx_gte_command adds its time. 0 = there is no such command.
int gte_execute(CpuContext* ctx, u32 command);
u32 psx_gte_read_data(CpuContext* ctx, u32 n);
u32 psx_gte_read_control(CpuContext* ctx, u32 n);
void psx_gte_write_data(CpuContext* ctx, u32 n, u32 value);
void psx_gte_write_control(CpuContext* ctx, u32 n, u32 value);

void gte_sync_derived_regs(CpuContext* ctx);  // after writes straight into the record
void gte_registers_restored(CpuContext* ctx); // the same, and no precise position survives

C_LINKAGE_END

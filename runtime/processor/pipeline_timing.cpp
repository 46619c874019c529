// Multiplier and GTE note the cycle at which they are free; who needs them earlier is charged the difference.
#include "processor/pipeline_timing.h"
#include "geometry/gte.h"
#include "processor/recompiled/instruction_support.h"
#include <algorithm>
#include <string.h>

// Multiplier and divider.

static u32 mult_latency(u32 magnitude) { return magnitude >= 0x100000 ? 14 : magnitude >= 0x800 ? 10 : 7; }
u32 mult_latency_signed(i32 x) { return mult_latency((u32)(x ^ x >> 31)); }
u32 mult_latency_unsigned(u32 x) { return mult_latency(x); }

u64 psx_hilo_busy(CpuContext* ctx, u32 cycles) {
    psx_flush_cycles();
    return ctx->hilo_ready_cycle = cycle_counter + cycles;
}

void psx_hilo_stall(CpuContext* ctx) {
    psx_flush_cycles();
    if (cycle_counter >= ctx->hilo_ready_cycle) return;
    const u64 wait = ctx->hilo_ready_cycle - cycle_counter;
    if (wait == 1) { // the instruction's own cycle covers it
        ctx->hilo_ready_cycle--;
        return;
    }
    u8& overlap = ctx->load_countdown[ctx->load_overlap_reg];
    overlap = (u8)(overlap > wait ? overlap - wait : 0);
    charge_cycles((u32)wait);
}

// Geometry coprocessor.

static const u8 gte_cycles[64] = {
    14, 14, 0, 0,  0,  0, 7,  0, 0, 0, 0,  0,  5,  0, 0,  0,  // 00
    7,  7,  7, 18, 12, 0, 43, 0, 0, 0, 7,  16, 10, 0, 13, 0,  // 10
    29, 0,  0, 0,  0,  0, 0,  0, 4, 7, 16, 0,  0,  4, 4,  0,  // 20
    22, 0,  0, 0,  0,  0, 0,  0, 0, 0, 0,  0,  0,  4, 4,  38, // 30
};
u32 gte_op_cost(u32 command) { return gte_cycles[command & 63]; }

static u64 gte_wait(const CpuContext* ctx) {
    psx_flush_cycles();
    return cycle_counter < ctx->gte_free_cycle ? ctx->gte_free_cycle - cycle_counter : 0;
}

void psx_gte_stall(CpuContext* ctx) {
    if (const u64 wait = gte_wait(ctx)) charge_cycles((u32)wait);
}

u64 psx_gte_busy(CpuContext* ctx, u32 cycles) {
    psx_gte_stall(ctx);
    return ctx->gte_free_cycle = cycle_counter + cycles;
}

void psx_gte_command(CpuContext* ctx, u32 command) {
    if (gte_execute(ctx, command)) psx_gte_busy(ctx, gte_op_cost(command));
}

void settle_pipeline(CpuContext* ctx) {
    clock_percent_remainder = 0;
    ctx->hilo_ready_cycle = ctx->gte_free_cycle = cycle_counter;
    cpu_context_idle_loads(ctx);
}

void psx_gte_stall_move(CpuContext* ctx, u32 target_register) {
    const u64 wait = gte_wait(ctx);
    ctx->load_latency = (u32)wait;
    if (wait) charge_cycles((u32)wait);
    ctx->pending_load_reg = (u8)target_register;
    note_moved_value(ctx);
}

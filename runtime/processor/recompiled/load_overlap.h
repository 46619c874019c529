// A load runs in the shadow of the instructions behind it: they cost nothing until its countdown is used up,
// one of them names the loaded register, or the next load begins. Whoever includes this says first, with
// charge_instruction, where the cycles go.
#pragma once

#include "base/compiler_hints.h"
#include "board/cpu_context.h"

SUPPORT_ROUTINE void tick_instruction(CpuContext* ctx) {
    u8* const overlap = &ctx->load_countdown[ctx->load_overlap_reg];
    if (*overlap)
        --*overlap;
    else
        charge_instruction(1);
}

// The load issued by the instruction before counts as arrived.
SUPPORT_ROUTINE void commit_pending_load(CpuContext* ctx) {
    const u8 reg = ctx->pending_load_reg;
    ctx->last_load_reg = reg;
    if (reg == NO_LOAD_REG) return;
    ctx->load_countdown[reg] = (u8)ctx->load_latency;
    ctx->load_overlap_reg |= reg;
    ctx->pending_load_reg = NO_LOAD_REG;
}

SUPPORT_ROUTINE u32 lowest_register(u32 mask) {
#if defined(__GNUC__) || defined(__clang__)
    return (u32)__builtin_ctz(mask);
#else
    static const u8 by_remainder[37] = {0,  0, 1,  26, 2,  23, 27, 0,  3,  16, 24, 30, 28,
                                        11, 0, 13, 4,  7,  17, 0,  25, 22, 31, 15, 29, 10,
                                        12, 6, 0,  21, 14, 9,  5,  20, 8,  19, 18}; // of the lowest bit alone
    return by_remainder[(mask & (0 - mask)) % 37];
#endif
}

// An instruction names three registers at most. No loop: with a constant mask only the stores remain.
SUPPORT_ROUTINE void end_overlap(CpuContext* ctx, u32 mask) {
    mask &= ~1u;
    if (!mask) return;
    ctx->load_countdown[lowest_register(mask)] = 0;
    mask &= mask - 1;
    if (!mask) return;
    ctx->load_countdown[lowest_register(mask)] = 0;
    mask &= mask - 1;
    if (mask) ctx->load_countdown[lowest_register(mask)] = 0;
}

// The common steps of every instruction that isn't a load. `mask`: the registers it names, bit r
// = register r.
FORM_ROUTINE void read_registers(CpuContext* ctx, u32 mask) {
    tick_instruction(ctx);
    end_overlap(ctx, mask);
    commit_pending_load(ctx);
}

// The instructions that are more than a line of C, written over either binding.
#pragma once

#include "base/compiler_hints.h"

#define R(n) ctx->gpr[n]

FORM_ROUTINE void store_word(CpuContext* ctx, u32 pc, u32 address, u32 value) {
    begin_store(pc, address);
    ctx->write32(address, value);
}

FORM_ROUTINE void store_half(CpuContext* ctx, u32 pc, u32 address, u32 value) {
    begin_store(pc, address);
    ctx->write16(address, value & 0xFFFF);
}

FORM_ROUTINE void store_byte(CpuContext* ctx, u32 pc, u32 address, u32 value) {
    begin_store(pc, address);
    ctx->write8(address, value & 0xFF);
}

// The multiplier is done sooner when its first operand is small.
SUPPORT_ROUTINE u32 multiply_latency(u32 magnitude) {
    return magnitude >= 0x100000 ? 14 : magnitude >= 0x800 ? 10 : 7;
}

// Multiplier and divider: the result stands at once, the answer is how long reading it would wait.
SUPPORT_ROUTINE u32 multiply_signed(CpuContext* ctx, u32 a, u32 b) {
    const u64 product = (u64)((i64)(i32)a * (i32)b);
    ctx->hi = (u32)(product >> 32);
    ctx->lo = (u32)product;
    return multiply_latency((i32)a < 0 ? ~a : a);
}

SUPPORT_ROUTINE u32 multiply_unsigned(CpuContext* ctx, u32 a, u32 b) {
    const u64 product = (u64)a * b;
    ctx->hi = (u32)(product >> 32);
    ctx->lo = (u32)product;
    return multiply_latency(a);
}

SUPPORT_ROUTINE u32 divide_signed(CpuContext* ctx, u32 a, u32 b) {
    if (b == 0) {
        ctx->lo = (i32)a < 0 ? 1 : 0xFFFFFFFF;
        ctx->hi = a;
    } else if (a == 0x80000000 && b == 0xFFFFFFFF) {
        ctx->lo = a;
        ctx->hi = 0;
    } else {
        ctx->lo = (u32)((i32)a / (i32)b);
        ctx->hi = (u32)((i32)a % (i32)b);
    }
    return DIVIDE_LATENCY;
}

SUPPORT_ROUTINE u32 divide_unsigned(CpuContext* ctx, u32 a, u32 b) {
    ctx->lo = b ? a / b : 0xFFFFFFFF;
    ctx->hi = b ? a % b : a;
    return DIVIDE_LATENCY;
}

// ADD and ADDI stop the run when the sum doesn't fit, and so do misaligned accesses.
FORM_ROUTINE void check_sum(CpuContext* ctx, u32 a, u32 b, u32 pc) {
    if (LIKELY(!((~(a ^ b) & (a ^ (a + b))) >> 31))) return;
    ctx->resume_pc = pc;
    psx_overflow_exception(ctx);
}

FORM_ROUTINE void check_address(CpuContext* ctx, u32 address, u32 bytes, u32 pc) {
    if (UNLIKELY(address & (bytes - 1))) psx_address_error(ctx, address, pc);
}

// MFC0: the register as it was before the instruction's own cycle; arrives like a load without overlap.
FORM_ROUTINE u32 move_from_cop0(CpuContext* ctx, u32 reg, u32 rt) {
    const u32 value = ctx->cop0[reg];
    read_registers(ctx, 0);
    ctx->pending_load_reg = (u8)rt;
    ctx->load_latency = 0;
    note_moved_value(ctx);
    return value;
}

// Nonzero: software asked for an interrupt that is let through now, so it is due before the next instruction.
FORM_ROUTINE int move_to_cop0(CpuContext* ctx, u32 reg, u32 value) {
    if (reg == COP0_CAUSE)
        ctx->cop0[COP0_CAUSE] = (ctx->cop0[COP0_CAUSE] & ~0x300u) | (value & 0x300);
    else
        ctx->cop0[reg] = value;
    interrupts_changed();
    return (reg == COP0_CAUSE || reg == COP0_SR) && (ctx->cop0[COP0_SR] & 1) &&
           (ctx->cop0[COP0_CAUSE] & ctx->cop0[COP0_SR] & 0x300);
}

// RFE: interrupt enable and mode as they were before the exception.
FORM_ROUTINE void return_from_exception(CpuContext* ctx) {
    const u32 sr = ctx->cop0[COP0_SR];
    ctx->cop0[COP0_SR] = (sr & ~0xFu) | (sr >> 2 & 0xF);
    psx_note_rfe();
}

FORM_ROUTINE u32 move_from_gte(CpuContext* ctx, u32 reg, u32 rt) {
    psx_gte_stall_move(ctx, rt);
    return psx_gte_read_data(ctx, reg);
}

FORM_ROUTINE u32 move_from_gte_control(CpuContext* ctx, u32 reg, u32 rt) {
    psx_gte_stall_move(ctx, rt);
    return psx_gte_read_control(ctx, reg);
}

FORM_ROUTINE void move_to_gte(CpuContext* ctx, u32 reg, u32 value) {
    psx_gte_stall(ctx);
    psx_gte_write_data(ctx, reg, value);
}

FORM_ROUTINE void move_to_gte_control(CpuContext* ctx, u32 reg, u32 value) {
    psx_gte_stall(ctx);
    psx_gte_write_control(ctx, reg, value);
}

FORM_ROUTINE void load_gte(CpuContext* ctx, u32 reg, u32 address) {
    psx_gte_stall(ctx);
    psx_gte_write_data(ctx, reg, psx_read32_mmio_timed(ctx, address));
}

FORM_ROUTINE void store_gte(CpuContext* ctx, u32 pc, u32 reg, u32 address) {
    psx_gte_stall(ctx);
    store_word(ctx, pc, address, psx_gte_read_data(ctx, reg));
    if (reg >= 12 && reg <= 15) pgxp_store_gte_xy(address, reg); // screen positions keep their sub-pixels
}

FORM_ROUTINE void merge_word_left(CpuContext* ctx, u32 pc, u32 address, u32 value) {
    begin_store(pc, address);
    store_word_left(ctx, address, value);
}

FORM_ROUTINE void merge_word_right(CpuContext* ctx, u32 pc, u32 address, u32 value) {
    begin_store(pc, address);
    store_word_right(ctx, address, value);
}

// Nonzero: the function must be left, resume_pc holds where to go on.
FORM_ROUTINE int system_call(CpuContext* ctx, u32 pc, u32 code) {
    flush_cycles(); // a change of thread doesn't come back to do it
    ctx->resume_pc = pc;
    return psx_syscall(ctx, code);
}

FORM_ROUTINE int interrupted_before(CpuContext* ctx, u32 next) {
    ctx->resume_pc = next;
    poll_at(ctx, next);
    if (ctx->resume_pc != next) return 1;
    ctx->resume_pc = 0;
    return 0;
}

FORM_ROUTINE void leave_for(CpuContext* ctx, u32 target) {
    poll_at(ctx, target);
    ctx->resume_pc = target;
}

FORM_ROUTINE void leave_function(CpuContext* ctx, u32 target) {
    leave_for(ctx, target);
    exit_function();
}

// Where to start: the label to resume at, 0 for the top.
SUPPORT_ROUTINE u32 take_resume_pc(CpuContext* ctx) {
    const u32 pc = ctx->resume_pc;
    ctx->resume_pc = 0;
    return pc;
}

// Whether kernel code that the BIOS rewrites in RAM still is what was compiled.
FORM_ROUTINE int code_unchanged(CpuContext* ctx, u32 start, const u32* words, u32 count) {
    for (u32 i = 0; i < count; i++)
        if (ctx->read32(start + 4 * i) != words[i]) return 0;
    return 1;
}

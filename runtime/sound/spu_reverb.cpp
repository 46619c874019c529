// The reverb: reflections, echoes and two all-pass stages over a work area at the end of sound RAM that moves
// on by one sample each step.
#include "sound/spu_state.h"

// In register order, from 0x1F801DC0: offsets and addresses in units of 8 bytes, volumes signed.
struct ReverbRegisters {
    u16 apf_offset1, apf_offset2;
    i16 reflect_vol, comb_vol[4], wall_vol, apf_vol1, apf_vol2;
    u16 same[2], comb1[2], comb2[2], same_src[2], diff[2], comb3[2], comb4[2], diff_src[2], apf1[2], apf2[2];
    i16 in_vol[2];
};
static_assert(sizeof(ReverbRegisters) == 64);

static u32 work_address(u32 unit, i32 offset) {
    const i32 base = spu.registers[REVERB_BASE] * 8, size = SPU_RAM_BYTES - base;
    i32 place = (i32)spu.reverb_address - base + (i32)unit * 8 + offset;
    if ((u32)place >= (u32)size) {
        place %= size;
        if (place < 0) place += size;
    }
    return (u32)(base + place) & 0x7FFFE;
}

i32 spu_reverb_read(u32 unit, i32 offset) {
    const u32 address = work_address(unit, offset);
    spu_irq_check(address, 2);
    return ram_half(address);
}

void spu_reverb_write(u32 unit, i32 value, int enabled) {
    if (!enabled) return;
    const u32 address = work_address(unit, 0);
    spu_irq_check(address, 2);
    ram_half_store(address, clamp16(value));
}

static i32 scaled(i32 a, i32 b) { return (i32)((i64)a * b >> 15); }

static void reflect(const ReverbRegisters& r, u32 target, u32 source, i32 input, int writes) {
    const i32 previous = spu_reverb_read(target, -2), delayed = spu_reverb_read(source, 0);
    const i32 change = input - previous + scaled(delayed, r.wall_vol);
    spu_reverb_write(target, previous + scaled(r.reflect_vol, change), writes);
}

static i32 echoes(const ReverbRegisters& r, int side) {
    const u16 combs[4] = {r.comb1[side], r.comb2[side], r.comb3[side], r.comb4[side]};
    i32 sum = 0;
    for (int i = 0; i < 4; i++) sum += scaled(spu_reverb_read(combs[i], 0), r.comb_vol[i]);
    return sum;
}

// Feeds a delayed sample back with one sign and forward with the other. `carry` comes in as what goes forward
// from the stage before and leaves as what goes forward from this one.
static i32 all_pass(u32 unit, i32 offset, i16 volume, i32 input, i32& carry, int writes) {
    const i32 value = input - scaled(spu_reverb_read(unit, offset), volume) + carry;
    spu_reverb_write(unit, value, writes);
    carry = scaled(clamp16(value), volume);
    return spu_reverb_read(unit, offset);
}

void spu_reverb_step(i32 in_left, i32 in_right) {
    const ReverbRegisters& r = *(const ReverbRegisters*)&spu.registers[REVERB_REGISTERS];
    const int writes = spu.registers[CONTROL] & CONTROL_REVERB_WRITES;
    const i32 input[2] = {scaled(r.in_vol[0], in_left), scaled(r.in_vol[1], in_right)};
    for (int side : {0, 1}) reflect(r, r.same[side], r.same_src[side], input[side], writes);
    for (int side : {0, 1}) reflect(r, r.diff[side], r.diff_src[1 - side], input[side], writes);
    i32 sound[2] = {echoes(r, 0), echoes(r, 1)}, carry[2] = {};
    for (int side : {0, 1})
        sound[side] =
            all_pass(r.apf1[side], -r.apf_offset1 * 8, r.apf_vol1, sound[side], carry[side], writes);
    for (int side : {0, 1})
        sound[side] =
            all_pass(r.apf2[side], -r.apf_offset2 * 8, r.apf_vol2, sound[side], carry[side], writes);
    for (int side : {0, 1})
        spu.reverb_output[side] =
            scaled(clamp16(sound[side] + carry[side]), (i16)spu.registers[REVERB_VOLUME_LEFT + side]);
    const u32 base = spu.registers[REVERB_BASE] * 8u;
    spu.reverb_address = (spu.reverb_address + 2) & 0x7FFFE;
    if (spu.reverb_address <= base) spu.reverb_address = base;
}

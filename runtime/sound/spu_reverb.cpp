// The reverb: reflections, echoes and two all-pass stages over a work area at the end of sound RAM that moves
// on by one sample each step.
#include "sound/spu_state.h"

#include <cstring>

// In register order, from 0x1F801DC0: offsets and addresses in units of 8 bytes, volumes signed.
struct ReverbRegisters {
    u16 apf_offset1, apf_offset2;
    i16 reflect_vol, comb_vol[4], wall_vol, apf_vol1, apf_vol2;
    u16 same[2], comb1[2], comb2[2], same_src[2], diff[2], comb3[2], comb4[2], diff_src[2], apf1[2], apf2[2];
    i16 in_vol[2];
};
static_assert(sizeof(ReverbRegisters) == 64);

static i32 scaled(i32 a, i32 b) { return (i32)((i64)a * b >> 15); }

// Places in the work area. They all move on together, by two bytes a step.
enum Tap {
    SAME_BEFORE,
    SAME = SAME_BEFORE + 2,
    SAME_SOURCE = SAME + 2,
    DIFF_BEFORE = SAME_SOURCE + 2,
    DIFF = DIFF_BEFORE + 2,
    DIFF_SOURCE = DIFF + 2,
    COMB = DIFF_SOURCE + 2, // four for each side
    ALL_PASS_1 = COMB + 8,
    ALL_PASS_1_DELAYED = ALL_PASS_1 + 2,
    ALL_PASS_2 = ALL_PASS_1_DELAYED + 2,
    ALL_PASS_2_DELAYED = ALL_PASS_2 + 2,
    TAPS = ALL_PASS_2_DELAYED + 2
};
static u32 taps[TAPS]; // bytes in sound RAM

static u32 work_address(u32 unit, i32 offset) {
    const i32 base = spu.registers[REVERB_BASE] * 8, size = SPU_RAM_BYTES - base;
    i32 place = ((i32)spu.reverb_address - base + (i32)unit * 8 + offset) % size;
    if (place < 0) place += size;
    return (u32)(base + place) & 0x7FFFE;
}

static ReverbRegisters registers; // as they are during a call

void spu_reverb_begin() {
    memcpy(&registers, &spu.registers[REVERB_REGISTERS], sizeof registers);
    const ReverbRegisters& r = registers;
    for (int side : {0, 1}) {
        taps[SAME_BEFORE + side] = work_address(r.same[side], -2);
        taps[SAME + side] = work_address(r.same[side], 0);
        taps[SAME_SOURCE + side] = work_address(r.same_src[side], 0);
        taps[DIFF_BEFORE + side] = work_address(r.diff[side], -2);
        taps[DIFF + side] = work_address(r.diff[side], 0);
        taps[DIFF_SOURCE + side] = work_address(r.diff_src[1 - side], 0);
        const u16 combs[4] = {r.comb1[side], r.comb2[side], r.comb3[side], r.comb4[side]};
        for (int i = 0; i < 4; i++) taps[COMB + 4 * side + i] = work_address(combs[i], 0);
        taps[ALL_PASS_1 + side] = work_address(r.apf1[side], 0);
        taps[ALL_PASS_1_DELAYED + side] = work_address(r.apf1[side], -r.apf_offset1 * 8);
        taps[ALL_PASS_2 + side] = work_address(r.apf2[side], 0);
        taps[ALL_PASS_2_DELAYED + side] = work_address(r.apf2[side], -r.apf_offset2 * 8);
    }
}

// `Watched`: the game waits for an access to a place in sound RAM.
template <bool Watched> struct WorkArea {
    int writes;

    i32 read(int tap) const {
        if (Watched) spu_irq_check(taps[tap], 2);
        return ram_half(taps[tap]);
    }
    void write(int tap, i32 value) const {
        if (!writes) return;
        if (Watched) spu_irq_check(taps[tap], 2);
        ram_half_store(taps[tap], clamp16(value));
    }

    void reflect(int before, int target, int source, i32 input) const {
        const i32 previous = read(before), delayed = read(source);
        const i32 change = input - previous + scaled(delayed, registers.wall_vol);
        write(target, previous + scaled(registers.reflect_vol, change));
    }

    i32 echoes(int side) const {
        i32 sum = 0;
        for (int i = 0; i < 4; i++) sum += scaled(read(COMB + 4 * side + i), registers.comb_vol[i]);
        return sum;
    }

    // Feeds a delayed sample back with one sign and forward with the other. `carry` comes in as what goes
    // forward from the stage before and leaves as what goes forward from this one.
    i32 all_pass(int target, int delayed, i16 volume, i32 input, i32& carry) const {
        const i32 value = input - scaled(read(delayed), volume) + carry;
        write(target, value);
        carry = scaled(clamp16(value), volume);
        return read(delayed);
    }

    void step(i32 in_left, i32 in_right) const {
        const ReverbRegisters& r = registers;
        const i32 input[2] = {scaled(r.in_vol[0], in_left), scaled(r.in_vol[1], in_right)};
        for (int side : {0, 1}) reflect(SAME_BEFORE + side, SAME + side, SAME_SOURCE + side, input[side]);
        for (int side : {0, 1}) reflect(DIFF_BEFORE + side, DIFF + side, DIFF_SOURCE + side, input[side]);
        i32 sound[2] = {echoes(0), echoes(1)}, carry[2] = {};
        for (int side : {0, 1})
            sound[side] =
                all_pass(ALL_PASS_1 + side, ALL_PASS_1_DELAYED + side, r.apf_vol1, sound[side], carry[side]);
        for (int side : {0, 1})
            sound[side] =
                all_pass(ALL_PASS_2 + side, ALL_PASS_2_DELAYED + side, r.apf_vol2, sound[side], carry[side]);
        for (int side : {0, 1})
            spu.reverb_output[side] =
                scaled(clamp16(sound[side] + carry[side]), (i16)spu.registers[REVERB_VOLUME_LEFT + side]);
    }
};

static void move_on() {
    const u32 base = spu.registers[REVERB_BASE] * 8u, before = spu.reverb_address;
    spu.reverb_address = (before + 2) & 0x7FFFE;
    if (spu.reverb_address <= base) spu.reverb_address = base;
    if (before < base) return spu_reverb_begin(); // it stood outside the area
    for (u32& tap : taps) tap = tap + 2 < SPU_RAM_BYTES ? tap + 2 : base;
}

void spu_reverb_step(i32 in_left, i32 in_right) {
    const u32 control = spu.registers[CONTROL];
    const int writes = control & CONTROL_REVERB_WRITES;
    if (control & CONTROL_IRQ && !spu.irq_pending)
        WorkArea<true>{writes}.step(in_left, in_right);
    else
        WorkArea<false>{writes}.step(in_left, in_right);
    move_on();
}

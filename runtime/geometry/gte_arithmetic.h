// Building blocks of the geometry coprocessor's commands: registers as its arithmetic sees them, and sums
// that are checked after every term. n counts the three rows of a matrix or parts of a vector from 0.
#pragma once

#include "base/types.h"
#include <array>

struct GteCommand {
    u32* data;
    u32* control;
    u32 word;
    u32 call; // the guest address from which the running function was called
    u32 flag; // what FLAG will be

    u32 shift() const { return word >> 19 & 1 ? 12 : 0; }
    i32 ir_floor() const { return word >> 10 & 1 ? 0 : -0x8000; }
    i32 ir(u32 n) const { return (i16)data[9 + n]; }
    i32 ir0() const { return (i16)data[8]; }
    i32 colour(u32 n) const { return data[6] >> 8 * n & 0xFF; }
    i64 far_colour(u32 n) const { return (i64)(i32)control[21 + n] << 12; }
};

using GteVector = std::array<i32, 3>;
using GteMatrix = std::array<GteVector, 3>;
using GteSums = std::array<i64, 3>; // before the shift

enum { GTE_ROTATION = 0, GTE_LIGHT = 8, GTE_LIGHT_COLOUR = 16 }; // first control register of each matrix

static inline GteMatrix gte_matrix(const GteCommand& g, u32 first) {
    const u32* const c = g.control + first;
    const auto low = [&](u32 n) { return (i32)(i16)c[n]; };
    const auto high = [&](u32 n) { return (i32)c[n] >> 16; };
    return {{{low(0), high(0), low(1)}, {high(1), low(2), high(2)}, {low(3), high(3), low(4)}}};
}

static inline GteVector gte_vertex(const GteCommand& g, u32 n) {
    const u32 xy = g.data[2 * n];
    return {(i16)xy, (i32)xy >> 16, (i16)g.data[2 * n + 1]};
}

static inline GteVector gte_ir(const GteCommand& g) { return {g.ir(0), g.ir(1), g.ir(2)}; }

static inline i32 gte_clamp(GteCommand& g, i64 value, i32 low, i32 high, u32 flag_bit) {
    if (value >= low && value <= high) return (i32)value;
    g.flag |= 1u << flag_bit;
    return value < low ? low : high;
}

static inline i64 gte_cut44(i64 sum) { return (i64)((u64)sum << 20) >> 20; }

// A partial sum of MAC1 to MAC3.
static inline i64 gte_sum(GteCommand& g, u32 n, i64 sum) {
    if (sum > 0x7FFFFFFFFFF) g.flag |= 1u << (30 - n);
    if (sum < -0x80000000000) g.flag |= 1u << (27 - n);
    return gte_cut44(sum);
}

// A result for MAC0. Later steps go on with the whole of it.
static inline i64 gte_check_mac0(GteCommand& g, i64 value) {
    if (value > 0x7FFFFFFF) g.flag |= 1u << 16;
    if (value < -0x80000000ll) g.flag |= 1u << 15;
    return value;
}

static inline GteSums gte_transform(GteCommand& g, const GteMatrix& matrix, const GteVector& v,
                                    const u32 translation[3]) {
    GteSums sums;
    for (u32 n = 0; n < 3; n++) {
        const i32 moved = (i32)translation[n];
        const i64 terms[] = {(i64)matrix[n][0] * v[0], (i64)matrix[n][1] * v[1], (i64)matrix[n][2] * v[2]};
        i64 sum = (i64)moved << 12;
        if (moved >> 30 == moved >> 31) // 43 bits and three products of 31 stay within 44
            sum += terms[0] + terms[1] + terms[2];
        else
            for (const i64 term : terms) sum = gte_sum(g, n, sum + term);
        sums[n] = sum;
    }
    return sums;
}

static inline void gte_store_mac(GteCommand& g, u32 n, i64 sum, i32 ir_floor) {
    const i32 mac = (i32)(sum >> g.shift());
    g.data[25 + n] = (u32)mac;
    g.data[9 + n] = (u32)gte_clamp(g, mac, ir_floor, 0x7FFF, 24 - n);
}

// RTPS and each step of RTPT (perspective.cpp).
void gte_project(GteCommand& g, u32 vertex, bool last);
// Replaces MAC0 of an NCLIP where precise positions say otherwise, and keeps their winding.
void gte_judge_winding(GteCommand& g);

// Commands work on the registers in CpuContext and see 16-bit ones through their low half, so a value that
// was stored in another form still counts right; afterwards the whole file is canonical again.
#include "geometry/gte.h"
#include "board/forgiven.h"
#include "geometry/gte_arithmetic.h"
#include "geometry/perspective.h"
#include "geometry/precision_records.h"
#include "geometry/scene_activity.h"
#include <algorithm>
#include <bit>
#include <string.h>

// Registers.

enum { RGBC = 6, OTZ, IR1 = 9, IR3 = 11, SXY0, SXY1, SXY2, SXYP, SZ0, SZ1, RGB0 = 20, RGB1, RGB2 };
enum { MAC0 = 24, IRGB = 28, ORGB, LZCS, LZCR };
enum { BACKGROUND_COLOUR = 13, ZSF3 = 29, ZSF4 };
enum : u32 { FLAG_ERRORS = 0x7F87E000, FLAG_SUMMARY = 0x80000000, FLAG_BITS = 0x7FFFF000 };
enum : u32 {
    SIGNED_DATA = 0x00000F2A,     // VZ0 to VZ2, IR0 to IR3
    UNSIGNED_DATA = 0x000F0080,   // OTZ, SZ0 to SZ3
    SIGNED_CONTROLS = 0x6C101010, // the lone elements of the matrices, H, DQA, ZSF3, ZSF4
};

static u32 packed_colour(const u32* data) {
    u32 colour = 0;
    for (u32 n = 0; n < 3; n++) colour |= (u32)std::clamp((i16)data[9 + n] >> 7, 0, 31) << 5 * n;
    return colour;
}

static u32 leading_sign_bits(u32 value) { return (u32)std::countl_zero(value ^ (u32)((i32)value >> 31)); }

static u32 summarised(u32 flag) { return flag & FLAG_ERRORS ? flag | FLAG_SUMMARY : flag; }

void gte_sync_derived_regs(CpuContext* ctx) {
    u32* const data = ctx->gte_data;
    for (const u32 n : {1, 3, 5, 8, 9, 10, 11}) data[n] = (u32)(i16)data[n];
    for (const u32 n : {7, 16, 17, 18, 19}) data[n] = (u16)data[n];
    for (const u32 n : {4, 12, 20, 26, 27, 29, 30}) ctx->gte_ctrl[n] = (u32)(i16)ctx->gte_ctrl[n];
    data[SXYP] = data[SXY2];
    data[IRGB] = data[ORGB] = packed_colour(data);
    data[LZCR] = leading_sign_bits(data[LZCS]);
}

void gte_registers_restored(CpuContext* ctx) {
    gte_sync_derived_regs(ctx);
    pgxp_invalidate_all();
    pgxp_vertex_cache_invalidate();
}

u32 psx_gte_read_data(CpuContext* ctx, u32 n) {
    n &= 0xFF;
    if (n > 31) return 0;
    const u32* const data = ctx->gte_data;
    if (SIGNED_DATA >> n & 1) return (u32)(i16)data[n];
    if (UNSIGNED_DATA >> n & 1) return (u16)data[n];
    switch (n) {
    case SXYP: return data[SXY2];
    case IRGB:
    case ORGB: return packed_colour(data);
    case LZCR: return leading_sign_bits(data[LZCS]);
    default: return data[n];
    }
}

u32 psx_gte_read_control(CpuContext* ctx, u32 n) {
    n &= 0xFF;
    if (n > 31) return 0;
    return SIGNED_CONTROLS >> n & 1 ? (u32)(i16)ctx->gte_ctrl[n] : ctx->gte_ctrl[n];
}

static u32 in_form(u32 value, u32 is_signed, u32 is_unsigned) {
    return is_signed & 1 ? (u32)(i16)value : is_unsigned & 1 ? (u16)value : value;
}

// What is derived from the register follows it; the others stand as they are.
void psx_gte_write_data(CpuContext* ctx, u32 n, u32 value) {
    n &= 0xFF;
    if (n > 31) return;
    u32* const data = ctx->gte_data;
    switch (n) {
    case SXYP: // pushes the screen positions
        data[SXY0] = data[SXY1];
        data[SXY1] = data[SXY2];
        [[fallthrough]];
    case SXY2: data[SXY2] = data[SXYP] = value; break;
    case IRGB:
        for (u32 part = 0; part < 3; part++) data[IR1 + part] = (value >> 5 * part & 31) << 7;
        data[IRGB] = data[ORGB] = packed_colour(data);
        break;
    case LZCS:
        data[LZCS] = value;
        data[LZCR] = leading_sign_bits(value);
        break;
    case ORGB:
    case LZCR: break; // read only
    default:
        data[n] = in_form(value, SIGNED_DATA >> n, UNSIGNED_DATA >> n);
        if (n >= IR1 && n <= IR3) data[IRGB] = data[ORGB] = packed_colour(data);
    }
    if (n >= SXY0 && n <= SXYP) precision_screen_written(n, value);
}

void psx_gte_write_control(CpuContext* ctx, u32 n, u32 value) {
    n &= 0xFF;
    if (n > 31) return;
    ctx->gte_ctrl[n] =
        n == GTE_FLAG ? summarised(value & FLAG_BITS) : in_form(value, SIGNED_CONTROLS >> n, 0);
}

// Steps that several commands share.

static void store_macs(GteCommand& g, const GteSums& sums) {
    for (u32 n = 0; n < 3; n++) gte_store_mac(g, n, sums[n], g.ir_floor());
}

static void push_colour(GteCommand& g) {
    u32 colour = g.data[RGBC] & 0xFF000000;
    for (u32 n = 0; n < 3; n++)
        colour |= (u32)gte_clamp(g, (i32)g.data[25 + n] >> 4, 0, 255, 21 - n) << 8 * n;
    g.data[RGB0] = g.data[RGB1];
    g.data[RGB1] = g.data[RGB2];
    g.data[RGB2] = colour;
}

// From a colour toward the far colour by IR0.
static void depth_cue(GteCommand& g, const GteSums& from) {
    for (u32 n = 0; n < 3; n++) gte_store_mac(g, n, gte_sum(g, n, g.far_colour(n) - from[n]), -0x8000);
    for (u32 n = 0; n < 3; n++) gte_store_mac(g, n, gte_cut44(from[n] + g.ir(n) * g.ir0()), g.ir_floor());
    push_colour(g);
}

static GteSums lit_colour(const GteCommand& g) {
    GteSums sums;
    for (u32 n = 0; n < 3; n++) sums[n] = g.colour(n) * g.ir(n) * 16;
    return sums;
}

static void cue_lit_colour(GteCommand& g) { depth_cue(g, lit_colour(g)); }

static void push_lit_colour(GteCommand& g) {
    store_macs(g, lit_colour(g));
    push_colour(g);
}

static void apply_light_colour(GteCommand& g) {
    store_macs(g,
               gte_transform(g, gte_matrix(g, GTE_LIGHT_COLOUR), gte_ir(g), g.control + BACKGROUND_COLOUR));
}

static void apply_light(GteCommand& g, u32 normal) {
    const GteMatrix light = gte_matrix(g, GTE_LIGHT);
    const GteVector v = gte_vertex(g, normal);
    GteSums sums;
    for (u32 n = 0; n < 3; n++)
        sums[n] = (i64)light[n][0] * v[0] + (i64)light[n][1] * v[1] + (i64)light[n][2] * v[2];
    store_macs(g, sums);
    apply_light_colour(g);
}

// Commands.

static void rtps(GteCommand& g) { gte_project(g, 0, true); }
static void rtpt(GteCommand& g) {
    for (u32 vertex = 0; vertex < 3; vertex++) gte_project(g, vertex, vertex == 2);
}

// Twice the area of the triangle on the screen; its sign is the winding.
static void nclip(GteCommand& g) {
    i64 x[3], y[3];
    for (u32 n = 0; n < 3; n++) {
        x[n] = (i16)g.data[SXY0 + n];
        y[n] = (i32)g.data[SXY0 + n] >> 16;
    }
    const i64 area = x[0] * (y[1] - y[2]) + x[1] * (y[2] - y[0]) + x[2] * (y[0] - y[1]);
    g.data[MAC0] = (u32)gte_check_mac0(g, area);
    gte_judge_winding(g);
}

// Cross product with the diagonal of the rotation matrix.
static void op(GteCommand& g) {
    const GteMatrix m = gte_matrix(g, GTE_ROTATION);
    const i64 d1 = m[0][0], d2 = m[1][1], d3 = m[2][2];
    const GteVector v = gte_ir(g);
    store_macs(g, {d2 * v[2] - d3 * v[1], d3 * v[0] - d1 * v[2], d1 * v[1] - d2 * v[0]});
}

static void dpcs(GteCommand& g) { depth_cue(g, {g.colour(0) << 16, g.colour(1) << 16, g.colour(2) << 16}); }

static void dpct(GteCommand& g) {
    for (int i = 0; i < 3; i++) {
        const u32 oldest = g.data[RGB0];
        depth_cue(g, {(oldest & 0xFF) << 16, (oldest >> 8 & 0xFF) << 16, (oldest >> 16 & 0xFF) << 16});
    }
}

static void intpl(GteCommand& g) { depth_cue(g, {g.ir(0) * 4096, g.ir(1) * 4096, g.ir(2) * 4096}); }

static GteMatrix mvmva_matrix(const GteCommand& g) {
    const u32 choice = g.word >> 17 & 3;
    if (choice < 3) return gte_matrix(g, 8 * choice);
    const GteMatrix m = gte_matrix(g, GTE_ROTATION); // the hardware picks up what lies on its wires
    const i32 red = g.colour(0) * 16, rt13 = m[0][2], rt22 = m[1][1];
    return {{{-red, red, g.ir0()}, {rt13, rt13, rt13}, {rt22, rt22, rt22}}};
}

// With the far colour as translation the hardware loses it and the first product: they only leave flags.
static void mvmva_far_colour(GteCommand& g, const GteMatrix& m, const GteVector& v) {
    for (u32 n = 0; n < 3; n++) {
        const i64 lost = gte_sum(g, n, g.far_colour(n) + m[n][0] * v[0]);
        gte_clamp(g, lost >> g.shift(), -0x8000, 0x7FFF, 24 - n);
        gte_store_mac(g, n, gte_sum(g, n, (i64)m[n][1] * v[1] + (i64)m[n][2] * v[2]), g.ir_floor());
    }
}

static void mvmva(GteCommand& g) {
    enum { TRANSLATION, BACKGROUND, FAR_COLOUR, NONE };
    static const u32 nothing[3] = {};
    const GteMatrix m = mvmva_matrix(g);
    const u32 vector = g.word >> 15 & 3, translation = g.word >> 13 & 3;
    const GteVector v = vector == 3 ? gte_ir(g) : gte_vertex(g, vector);
    if (translation == FAR_COLOUR) return mvmva_far_colour(g, m, v);
    store_macs(g, gte_transform(g, m, v, translation == NONE ? nothing : g.control + 5 + 8 * translation));
}

// Colours of one vertex or three: light, light colour, then what the command adds.
template <u32 count, auto finish> static void normal_colours(GteCommand& g) {
    for (u32 normal = 0; normal < count; normal++) {
        apply_light(g, normal);
        finish(g);
    }
}

static void cdp(GteCommand& g) {
    apply_light_colour(g);
    cue_lit_colour(g);
}

static void cc(GteCommand& g) {
    apply_light_colour(g);
    push_lit_colour(g);
}

static void sqr(GteCommand& g) {
    const GteVector v = gte_ir(g);
    store_macs(g, {v[0] * v[0], v[1] * v[1], v[2] * v[2]});
}

static void average_depth(GteCommand& g, u32 scale, u32 first) {
    i64 sum = 0;
    for (u32 n = first; n <= 19; n++) sum += (u16)g.data[n];
    const i64 average = gte_check_mac0(g, (i16)g.control[scale] * sum);
    g.data[MAC0] = (u32)average;
    g.data[OTZ] = (u32)gte_clamp(g, average >> 12, 0, 0xFFFF, 18);
}
static void avsz3(GteCommand& g) { average_depth(g, ZSF3, SZ1); }
static void avsz4(GteCommand& g) { average_depth(g, ZSF4, SZ0); }

static void gpf(GteCommand& g) {
    store_macs(g, {g.ir0() * g.ir(0), g.ir0() * g.ir(1), g.ir0() * g.ir(2)});
    push_colour(g);
}

static void gpl(GteCommand& g) {
    GteSums sums;
    for (u32 n = 0; n < 3; n++) sums[n] = (i64)((u64)(i32)g.data[25 + n] << g.shift()) + g.ir0() * g.ir(n);
    store_macs(g, sums);
    push_colour(g);
}

enum { RTPS = 0x01, RTPT = 0x30 };

static constexpr auto commands = [] {
    std::array<void (*)(GteCommand&), 64> table{};
    table[RTPS] = rtps;
    table[0x06] = nclip;
    table[0x0C] = op;
    table[0x10] = dpcs;
    table[0x11] = intpl;
    table[0x12] = mvmva;
    table[0x13] = normal_colours<1, cue_lit_colour>; // NCDS
    table[0x14] = cdp;
    table[0x16] = normal_colours<3, cue_lit_colour>;  // NCDT
    table[0x1B] = normal_colours<1, push_lit_colour>; // NCCS
    table[0x1C] = cc;
    table[0x1E] = normal_colours<1, push_colour>; // NCS
    table[0x20] = normal_colours<3, push_colour>; // NCT
    table[0x28] = sqr;
    table[0x29] = cue_lit_colour; // DCPL
    table[0x2A] = dpct;
    table[0x2D] = avsz3;
    table[0x2E] = avsz4;
    table[RTPT] = rtpt;
    table[0x3D] = gpf;
    table[0x3E] = gpl;
    table[0x3F] = normal_colours<3, push_lit_colour>; // NCCT
    return table;
}();

int gte_execute(CpuContext* ctx, u32 command) {
    const u32 operation = command & 63;
    if (!commands[operation]) {
        forgive(FORGIVEN_GTE, command);
        return 0;
    }
    const bool projects = operation == RTPS || operation == RTPT;

    u32 placement[8]; // rotation and translation
    memcpy(placement, ctx->gte_ctrl, sizeof placement);
    const bool replaced = projects && gte_projection_hook && gte_projection_hook(ctx, command);
    if (projects && !native_call_active) widescreen_note_3d_activity(operation == RTPT ? 3 : 1);

    GteCommand g = {ctx->gte_data, ctx->gte_ctrl, command, ctx->gpr[31] - 8, 0};
    commands[operation](g);
    ctx->gte_ctrl[GTE_FLAG] = summarised(g.flag);
    gte_sync_derived_regs(ctx);
    if (replaced) memcpy(ctx->gte_ctrl, placement, sizeof placement);
    return 1;
}

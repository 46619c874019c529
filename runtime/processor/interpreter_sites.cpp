// Which site lists an instruction consults, in which order; the first that knows the pc decides. The handlers
// and lists are the widescreen feature's.
#include "processor/interpreter_sites.h"

#include "board/game_addresses.h"
#include "board/guest_memory.h"
#include "gpu/widescreen_log.h"
#include "processor/anchor_scan.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/draw_distance.h"
#include "widescreen/site_values.h"
#include "widescreen/sites.h"

#include <algorithm>
#include <cstring>
#include <span>

enum Opcode {
    SPECIAL = 0,
    REGIMM = 1,
    BEQ = 4,
    BNE,
    BLEZ,
    BGTZ,
    ADDI = 8,
    ADDIU,
    SLTI,
    SLTIU,
    ORI = 13,
    LUI = 15,
    COP2 = 18,
    LH = 33,
    LW = 35,
    LHU = 37
};
enum Function { SUB = 0x22, SUBU, OR = 0x25, SLT = 0x2A, SLTU, ADDU = 0x21 };

struct Fields {
    u32 word;
    u32 opcode() const { return word >> 26; }
    u32 function() const { return word & 63; }
    u32 rs() const { return word >> 21 & 31; }
    u32 rt() const { return word >> 16 & 31; }
    u32 rd() const { return word >> 11 & 31; }
    i32 immediate() const { return (i16)word; }
};

// Automatic detection: the code around a pc is scanned once and the answer kept while the code stands.

template <typename Answer> struct DetectionCache {
    struct Entry {
        u32 pc, generation, word;
        Answer answer;
    } entries[8192];

    template <typename Scan> const Answer& lookup(u32 pc, u32 word, Scan&& scan) {
        Entry& entry = entries[pc >> 2 & 8191];
        if (entry.pc != pc || entry.generation != code_page_generation || entry.word != word)
            entry = {pc, code_page_generation, word, scan()};
        return entry.answer;
    }
};

CodeWindow code_window_around(u32 pc) {
    const u32 physical = pc & 0x1FFFFFFF & guest_ram_mask & ~3u;
    const u32 start = physical > 512 ? physical - 512 : 0;
    CodeWindow window;
    window.count = (std::min(physical + 516, guest_ram_size) - start) / 4;
    window.position = (physical - start) / 4;
    memcpy(window.words, guest_ram + start, window.count * 4);
    return window;
}

// Code that clips compares with the screen's width and with its height.
static bool clips(const CodeWindow& window) {
    return widescreen_words_hold_clip_pair(window.words, window.count);
}

// Does the branch leave out what lies beyond the left edge?
static bool ws_store_site_detect(u32 pc, u32 word) {
    if (!widescreen_auto_detect_enabled()) return false;
    static DetectionCache<bool> cache;
    return cache.lookup(pc, word, [&] {
        const CodeWindow window = code_window_around(pc);
        return clips(window) && widescreen_match_store_site(window.words, window.count, window.position);
    });
}

// Does the compare test an x against the right edge?
static bool ws_slti_site_detect(u32 pc, u32 word) {
    if (!widescreen_auto_detect_enabled() || !widescreen_clip_compare_in_list_a(word)) return false;
    static DetectionCache<bool> cache;
    return cache.lookup(pc, word, [&] { return clips(code_window_around(pc)); });
}

// Before an instruction runs.

static void clamp_distance(CpuContext* ctx, u32 pc, u32 word) {
    const DrawDistanceClampSite* const site = find_draw_distance_clamp_site(pc, word);
    if (!site || !game_code_range_contains(pc)) return;
    u32& value = ctx->gpr[site->reg];
    value = (u32)std::min((i32)value, site->max);
}

void site_prepare(CpuContext* ctx, u32 pc, u32 word) {
    enum { A1 = 5 };
    if (!widescreen_may_be_site(pc)) return;
    clamp_distance(ctx, pc, word);
    if (widescreen_find_a1_site(pc)) ctx->gpr[A1] = (u32)psx_ws_side_bound((i32)ctx->gpr[A1]);
    if (widescreen_find_sprite_function(pc)) psx_ws_sprite_tag(ctx);
}

// User-interface anchors.

int site_anchor(CpuContext* ctx, u32 pc, u32 word) {
    if (!widescreen_anchor_mode_active()) return 0;
    const Fields in{word};
    const bool special = in.opcode() == SPECIAL;
    if (special ? in.function() != ADDU && in.function() != OR : in.opcode() != ADDI && in.opcode() != ADDIU)
        return 0;
    static DetectionCache<Anchor> cache;
    const Anchor anchor = cache.lookup(pc, word, [&] { return find_anchor(code_window_around(pc)); });
    if (!anchor.kind) return 0;

    const i32 value = special ? ctx->gpr[in.rt() ? in.rt() : in.rs()] : ctx->gpr[in.rs()] + in.immediate();
    const i32 shifted = widescreen_shift_anchor(value, anchor.kind == 2, anchor.distance);
    const u32 destination = special ? in.rd() : in.rt();
    if (destination) ctx->gpr[destination] = shifted;
    const u32* const r = ctx->gpr;
    const WidescreenEvent event{.pc = pc,
                                .o = (i16)value,
                                .fin = (i16)shifted,
                                .base = r[20],
                                .dl = r[16],
                                .kind = (i32)anchor.kind,
                                .wc = (i32)r[23],
                                .ext = anchor.distance,
                                .cam = (i32)(ctx->read32(GAME_CAMERA_X & ~3u) >> 16),
                                .cnt = (i32)ctx->read8(r[16])};
    widescreen_log_event(event);
    return 1;
}

// Branches.

static int regimm_condition(u32 pc, Fields in, i32 rs, int condition) {
    if (in.rt() == 0 && (widescreen_find_bltz_site(pc) || widescreen_find_screen_x_site(pc) ||
                         ws_store_site_detect(pc, in.word)))
        return psx_ws_bltz(rs);
    if (in.rt() == 1 && widescreen_find_bgez_site(pc)) return psx_ws_bgez(rs);
    return condition;
}

// The branch would leave out something that a wider picture shows.
static bool keeps(const CpuContext* ctx, u32 pc) {
    return (widescreen_find_branch_keep_site(pc) && psx_ws_negsub_margin() > 0) ||
           (widescreen_find_nclip_keep_site(pc) && psx_ws_winding_is_unknown(ctx));
}

int site_branch(CpuContext* ctx, u32 pc, u32 word, int condition) {
    if (!widescreen_may_be_site(pc)) return condition;
    const Fields in{word};
    const i32 rs = (i32)ctx->gpr[in.rs()];
    if (in.opcode() == REGIMM) condition = regimm_condition(pc, in, rs, condition);
    if (condition && keeps(ctx, pc)) condition = 0;
    if (in.opcode() == BEQ) return condition;
    if (in.opcode() == BNE) return psx_ws_masked_reject(pc, word, rs, condition);
    return psx_ws_branch_condition(pc, word, rs, condition);
}

// Results.

// Of the tile background: more columns, which begin further to the left.
static u32 background_columns(u32 pc, u32 plain) {
    const i32 offset = widescreen_bg2d_offset(pc), margin = offset ? psx_ws_negsub_margin() : 0;
    return plain + (u32)(offset * ((margin + 15) / 16));
}

static u32 special_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    i32 result;
    switch (in.function()) {
    case SUB:
    case SUBU:
        if (in.rs() == 0 && widescreen_find_negsub_site(pc)) return plain - psx_ws_negsub_margin();
        break;
    case SLT:
        if (widescreen_aspect_cone_site(ctx, pc, in.word, plain, &result)) return result;
        [[fallthrough]];
    case SLTU:
        if (psx_ws_keep_site(pc, in.word, plain, &result)) return result;
    }
    return plain;
}

static u32 sum_result(u32 pc, Fields in, u32 plain) {
    i32 angle;
    if (widescreen_angle_site(pc, in.word, &angle)) return angle;
    if (in.opcode() == ADDIU && in.rs() == 0 && in.rt() && widescreen_signed_edge_site(pc, in.word))
        return psx_ws_widen_signed(in.immediate());
    if (widescreen_find_bias_lower_site(pc)) return plain - psx_ws_bias();
    if (widescreen_find_bias_site(pc)) return plain + psx_ws_bias();
    return plain;
}

static u32 slti_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    const i32 rs = ctx->gpr[in.rs()], bound = in.immediate();
    i32 result;
    if (widescreen_aspect_cone_site(ctx, pc, in.word, plain, &result)) return result;
    if (psx_ws_keep_site(pc, in.word, plain, &result)) return result;
    if (widescreen_find_depth_site(pc)) return rs < psx_ws_depth_bound(bound);
    if (widescreen_find_slti_lower_site(pc)) return psx_ws_slti_lower(rs, bound);
    if (widescreen_find_slti_site(pc) || widescreen_find_screen_x_site(pc) ||
        ws_slti_site_detect(pc, in.word))
        return psx_ws_slti(rs, bound);
    return plain;
}

static u32 sltiu_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    const u32 rs = ctx->gpr[in.rs()];
    const i32 bound = in.immediate();
    i32 result;
    if (psx_ws_keep_site(pc, in.word, plain, &result)) return result;
    if (widescreen_find_depth_site(pc)) return rs < (u32)psx_ws_depth_bound(bound);
    if (widescreen_find_vxrange_site(pc)) return psx_ws_vxrange(rs, bound);
    if (widescreen_find_range_site(pc)) return rs < (u32)(bound + 2 * psx_ws_bias());
    if (widescreen_find_screen_x_site(pc) || ws_slti_site_detect(pc, in.word)) return psx_ws_range(rs, bound);
    return plain;
}

static u32 listed_result(CpuContext* ctx, u32 pc, u32 word, u32 plain) {
    const Fields in{word};
    switch (in.opcode()) {
    case SPECIAL: return special_result(ctx, pc, in, plain);
    case ADDI:
    case ADDIU: return sum_result(pc, in, plain);
    case SLTI: return slti_result(ctx, pc, in, plain);
    case SLTIU: return sltiu_result(ctx, pc, in, plain);
    case ORI:
        if (in.rs() == 0 && in.rt() && widescreen_signed_edge_site(pc, word))
            return psx_ws_widen_signed(plain);
        break;
    case LUI:
        if (widescreen_signed_edge_site(pc, word)) return psx_ws_scale_x(plain);
        break;
    case COP2:
        if (widescreen_find_nclip_exact_site(pc)) return (u32)psx_ws_exact_winding((i32)plain);
    }
    return plain;
}

u32 site_result(CpuContext* ctx, u32 pc, u32 word, u32 plain) {
    return widescreen_may_be_site(pc) ? background_columns(pc, listed_result(ctx, pc, word, plain)) : plain;
}

// Loads and stores.

u32 site_loaded_value(u32 pc, u32 word, u32 value) {
    if (!widescreen_may_be_site(pc)) return value;
    if (word >> 26 == LW) {
        if (widescreen_find_plane_nx_site(pc)) return (u32)psx_ws_plane_nx_scale((i32)value);
        if (widescreen_find_xclip_load_site(pc)) return (u32)psx_ws_xclip_load((i32)value);
    }
    if (widescreen_find_clip_edge_site(pc))
        return (u32)psx_ws_clip_edge_value((i32)value, widescreen_get_clip_edge_width());
    return background_columns(pc, value);
}

u32 site_stored_value(u32 pc, u32, u32 value) {
    return widescreen_rescale_store_site(pc) ? psx_ws_rescale_x(value) : value;
}

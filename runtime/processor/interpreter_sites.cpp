// Which site lists an instruction consults, in which order; the first that knows the pc decides. The handlers
// and lists are the widescreen feature's.
#include "processor/interpreter_sites.h"

#include "base/host_services.h"
#include "board/game_addresses.h"
#include "board/guest_memory.h"
#include "gpu/widescreen.h"
#include "processor/anchor_scan.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "widescreen/sites.h"

#include <algorithm>
#include <cstring>
#include <span>

i32 interpreter_sites_on;

void interpreter_sites_update() {
    interpreter_sites_on = draw_distance_enabled || widescreen_sites_active ||
                           widescreen_auto_sites_enabled || widescreen_auto_anchor_enabled;
}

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

static bool listed(WidescreenFinder* finder, u32 pc) {
    u32 index;
    return finder(pc, &index);
}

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

// Where the window first stores to an offset of the list, as the game does with clipped coordinates.
static u32 first_store_to(const CodeWindow& window, std::span<const u16> offsets, u32 from = 0) {
    for (u32 i = from; i < window.count; i++)
        if (window.words[i] >> 29 == 5 && std::ranges::count(offsets, (u16)window.words[i])) return i;
    return window.count;
}

static std::span<const u16> values_a() { return {widescreen_auto_values_a, widescreen_auto_count_a}; }
static std::span<const u16> values_b() { return {widescreen_auto_values_b, widescreen_auto_count_b}; }

// Does the branch guard a widescreen store?
static bool ws_store_site_detect(u32 pc, u32 word) {
    static DetectionCache<bool> cache;
    return cache.lookup(pc, word, [&] {
        const CodeWindow window = code_window_around(pc);
        const u32 first = first_store_to(window, values_a());
        return first < window.count && first_store_to(window, values_b(), first) < window.count &&
               widescreen_match_store_site(window.words, window.count, window.position);
    });
}

// Does the compare belong to a widescreen store?
static bool ws_slti_site_detect(u32 pc, u32 word) {
    static DetectionCache<bool> cache;
    return cache.lookup(pc, word, [&] {
        const CodeWindow window = code_window_around(pc);
        return first_store_to(window, values_a()) < window.count &&
               first_store_to(window, values_b()) < window.count;
    });
}

static bool detected_compare(u32 pc, Fields in) {
    return widescreen_auto_sites_enabled && std::ranges::count(values_a(), (u16)in.word) &&
           ws_slti_site_detect(pc, in.word);
}

// Draw distance.

void site_clamp_register(CpuContext* ctx, u32 pc, u32 word) {
    if (!draw_distance_enabled) return;
    const std::span sites(draw_distance_sites, draw_distance_site_count);
    const u32 physical = pc & 0x1FFFFFFF;
    const auto site = std::ranges::lower_bound(sites, physical, {}, &DrawDistanceSite::address);
    if (site == sites.end() || site->address != physical || site->word != word ||
        !game_code_range_contains(pc))
        return;
    u32& value = ctx->gpr[site->reg];
    value = std::min((i32)value, site->maximum);
}

// User-interface anchors.

int site_anchor(CpuContext* ctx, u32 pc, u32 word) {
    if (!widescreen_auto_anchor_enabled || widescreen_mode != 2 || widescreen_is_2d_screen()) return 0;
    const Fields in{word};
    const bool special = in.opcode() == SPECIAL;
    if (special ? in.function() != ADDU && in.function() != OR : in.opcode() != ADDI && in.opcode() != ADDIU)
        return 0;
    static DetectionCache<Anchor> cache;
    const Anchor anchor = cache.lookup(pc, word, [&] { return find_anchor(code_window_around(pc)); });
    if (!anchor.kind) return 0;

    const i32 value = special ? ctx->gpr[in.rt() ? in.rt() : in.rs()] : ctx->gpr[in.rs()] + in.immediate();
    const i32 shifted = psx_ws_anchor_shift(value, anchor.kind == 2, anchor.distance);
    const u32 destination = special ? in.rd() : in.rt();
    if (destination) ctx->gpr[destination] = shifted;
    const AnchorLogEntry entry{(u32)frame_number,
                               pc,
                               value,
                               shifted,
                               anchor.kind,
                               anchor.distance,
                               ctx->gpr[23],
                               ctx->gpr[20],
                               ctx->gpr[16],
                               ctx->read32(GAME_CAMERA_X & ~3u) >> 16,
                               ctx->read8(ctx->gpr[16])};
    widescreen_log_anchor(&entry);
    return 1;
}

// Branches.

static int regimm_condition(u32 pc, Fields in, i32 rs, int condition) {
    if (in.rt() == 0 && (listed(widescreen_find_bltz_site, pc) ||
                         (widescreen_auto_sites_enabled && ws_store_site_detect(pc, in.word))))
        return psx_ws_bltz(rs);
    if (in.rt() == 1 && listed(widescreen_find_bgez_site, pc)) return psx_ws_bgez(rs);
    return condition;
}

int site_branch(CpuContext* ctx, u32 pc, u32 word, int condition) {
    const Fields in{word};
    const i32 rs = ctx->gpr[in.rs()];
    if (in.opcode() == REGIMM) condition = regimm_condition(pc, in, rs, condition);
    if (condition && listed(widescreen_find_branch_keep_site, pc) && psx_ws_negsub_margin() > 0)
        condition = 0;
    if (in.opcode() == BEQ) return condition;
    if (in.opcode() == BNE) return psx_ws_masked_reject(pc, word, rs, condition);
    return psx_ws_branch_condition(pc, word, rs, condition);
}

// Results.

static u32 special_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    i32 result;
    switch (in.function()) {
    case SUB:
    case SUBU:
        if (in.rs() == 0 && listed(widescreen_find_negsub_site, pc)) return plain - psx_ws_negsub_margin();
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
    if (listed(widescreen_find_bias_lower_site, pc)) return plain - psx_ws_bias();
    if (listed(widescreen_find_bias_site, pc)) return plain + psx_ws_bias();
    return plain;
}

static u32 slti_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    const i32 rs = ctx->gpr[in.rs()], bound = in.immediate();
    i32 result;
    if (widescreen_aspect_cone_site(ctx, pc, in.word, plain, &result)) return result;
    if (psx_ws_keep_site(pc, in.word, plain, &result)) return result;
    if (listed(widescreen_find_depth_site, pc)) return rs < psx_ws_depth_bound(bound);
    if (listed(widescreen_find_slti_lower_site, pc)) return psx_ws_slti_lower(rs, bound);
    if (listed(widescreen_find_slti_site, pc) || detected_compare(pc, in)) return psx_ws_slti(rs, bound);
    return plain;
}

static u32 sltiu_result(CpuContext* ctx, u32 pc, Fields in, u32 plain) {
    const u32 rs = ctx->gpr[in.rs()];
    const i32 bound = in.immediate();
    i32 result;
    if (psx_ws_keep_site(pc, in.word, plain, &result)) return result;
    if (listed(widescreen_find_depth_site, pc)) return rs < (u32)psx_ws_depth_bound(bound);
    if (listed(widescreen_find_vxrange_site, pc)) return psx_ws_vxrange(rs, bound);
    if (listed(widescreen_find_range_site, pc)) return rs < (u32)(bound + 2 * psx_ws_bias());
    if (detected_compare(pc, in)) return psx_ws_range(rs, bound);
    return plain;
}

u32 site_result(CpuContext* ctx, u32 pc, u32 word, u32 plain) {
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
    }
    return plain;
}

// Loads and stores.

// Screen edges that the game keeps in memory: 0 on the left, the configured width on the right.
static u32 ws_load_site_value(u32 pc, u32 value) {
    if (!listed(widescreen_find_clip_edge_site, pc)) return value;
    const i32 margin = psx_ws_negsub_margin();
    if (margin <= 0) return value;
    if (value == 0) return -margin;
    return value == (u32)widescreen_clip_edge_width ? value + margin : value;
}

u32 site_loaded_value(u32 pc, u32 word, u32 value) {
    if (word >> 26 == LW) {
        if (listed(widescreen_find_plane_nx_site, pc)) return psx_ws_plane_nx_scale(value);
        if (listed(widescreen_find_xclip_load_site, pc)) return psx_ws_xclip_load(value);
    }
    return ws_load_site_value(pc, value);
}

u32 site_stored_value(u32 pc, u32, u32 value) {
    return widescreen_rescale_store_site(pc) ? psx_ws_rescale_x(value) : value;
}

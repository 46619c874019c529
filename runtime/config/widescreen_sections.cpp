// [widescreen]: where the game keeps and computes what a wider picture must change. Its sub-tables are
// visited after all of its own keys.
#include "config/game_sections.h"

#include <bit>

constexpr const char* SECTION = "widescreen";

static void read_sprites(GameConfig& config, const toml::value& widescreen) {
    read_optional_hex_list(widescreen, "sprite_tag_funcs", SECTION, config.sprite_tag_funcs);
    read_optional_hex(widescreen, "sprite_anchor_addr", SECTION, config.sprite_anchor_addr);
    if (!config.sprite_tag_funcs.empty() && config.sprite_anchor_addr == 0)
        refuse_in(config, "[widescreen] sprite_tag_funcs requires sprite_anchor_addr");
    read_optional(widescreen, "hud_sprt_squash", config.hud_sprt_squash);
    read_optional(widescreen, "auto_ui_squash", config.auto_ui_squash);
    std::string anchor = "edges";
    read_optional(widescreen, "auto_ui_anchor", anchor);
    if (anchor != "edges" && anchor != "in_place")
        refuse_in(config, "[widescreen] auto_ui_anchor must be \"edges\" or \"in_place\", got \"{}\"",
                  anchor);
    config.auto_ui_anchor = anchor == "in_place";
}

// Two keys that make sense only together; answers whether they are there.
static bool has_pair(const GameConfig& config, const toml::value& widescreen, const char* first,
                     const char* second) {
    bool has_first = find_key(widescreen, first), has_second = find_key(widescreen, second);
    if (has_first != has_second)
        refuse_in(config, "[widescreen] {} and {} must be set together", first, second);
    return has_first;
}

// The words that only an instruction writing a constant screen edge can have.
static void check_screen_edge(const GameConfig& config, u32 word) {
    u32 opcode = word >> 26, rs = word >> 21 & 31, rt = word >> 16 & 31;
    enum { ADDIU = 0x09, ORI = 0x0D, LUI = 0x0F };
    if (opcode == LUI) return;
    if (opcode != ORI && opcode != ADDIU)
        refuse_in(config, "[[widescreen.signed_x_bound]] expected must be LUI or ADDIU/ORI");
    if (rs != 0) refuse_in(config, "[[widescreen.signed_x_bound]] ADDIU/ORI expected must use rs=$zero");
    if (rt == 0) refuse_in(config, "[[widescreen.signed_x_bound]] ADDIU/ORI expected must not write $zero");
    if ((word & 0xFFFF) == 0)
        refuse_in(config,
                  "[[widescreen.signed_x_bound]] ADDIU/ORI expected must have a non-zero signed screen edge");
}

static void read_signed_x_bounds(GameConfig& config, const toml::value& widescreen) {
    constexpr const char* section = "widescreen.signed_x_bound";
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(widescreen, "signed_x_bound")) {
        SignedXBoundDecl bound;
        bound.address = read_hex(entry, "address", section);
        bound.expected = read_hex(entry, "expected", section);
        check_screen_edge(config, bound.expected);
        if (!seen.add(bound.address))
            refuse_in(config, "duplicate [[widescreen.signed_x_bound]] address 0x{:08X}", bound.address);
        config.signed_x_bounds.push_back(bound);
    }
}

static void read_native_wide(GameConfig& config, const toml::value& widescreen) {
    read_optional(widescreen, "native_wide", config.native_wide);
    read_optional(widescreen, "nw_hud_corners", config.nw_hud_corners);
    if (has_pair(config, widescreen, "nw_left_hud_packet_lo", "nw_left_hud_packet_hi")) {
        read_optional_hex(widescreen, "nw_left_hud_packet_lo", SECTION, config.nw_left_hud_packet_lo);
        read_optional_hex(widescreen, "nw_left_hud_packet_hi", SECTION, config.nw_left_hud_packet_hi);
        if (config.nw_left_hud_packet_lo >= config.nw_left_hud_packet_hi)
            refuse_in(config, "[widescreen] nw_left_hud_packet range is empty or reversed");
    }
    read_optional(widescreen, "nw_backdrop", config.nw_backdrop);
    read_optional(widescreen, "clear_reveal", config.clear_reveal);
    read_optional(widescreen, "nw_flat_backdrop", config.nw_flat_backdrop);
    read_optional(widescreen, "nw_phase_backdrop", config.nw_phase_backdrop);
    read_optional(widescreen, "nw_textured_edges", config.nw_textured_edges);
    read_optional(widescreen, "nw_textured_edge_scale", config.nw_textured_edge_scale);
    if (config.nw_textured_edge_scale != 0 && !in_range(config.nw_textured_edge_scale, 100, 400))
        refuse_in(config, "[widescreen] nw_textured_edge_scale must be 0 or in [100, 400]");
    read_optional(widescreen, "nw_full_mirror", config.nw_full_mirror);
}

static void read_own_keys(GameConfig& config, const toml::value& widescreen) {
    read_sprites(config, widescreen);
    read_optional(widescreen, "full_2d", config.full_2d);
    read_optional(widescreen, "gte_game_mode", config.gte_game_mode);
    read_optional(widescreen, "precise_nclip", config.precise_nclip);
    if (has_pair(config, widescreen, "gameplay_state_addr", "gameplay_state_values")) {
        read_optional_hex(widescreen, "gameplay_state_addr", SECTION, config.gameplay_state_addr);
        read_optional_hex_list(widescreen, "gameplay_state_values", SECTION, config.gameplay_state_values);
        if (config.gameplay_state_values.empty())
            refuse_in(config, "[widescreen] gameplay_state_values must not be empty");
    }
    read_native_wide(config, widescreen);
    read_signed_x_bounds(config, widescreen);
    read_optional(widescreen, "offer", config.offer);
    read_optional(widescreen, "offer_ultrawide", config.offer_ultrawide);
    read_optional(widescreen, "adaptive_view", config.adaptive_view);
}

static u32 read_bg2d_positive(const toml::value& table, const char* key, u32 fallback) {
    i64 value = fallback;
    read_optional(table, key, value);
    if (!in_range(value, 1, 0xFFFFFFFF)) refuse("widescreen.bg2d.{} must be a positive 32-bit integer", key);
    return (u32)value;
}

static void read_bg2d(Bg2dDecl& bg2d, const toml::value& table) {
    const struct {
        const char* key;
        u32& address;
    } addresses[] = {
        {"count_site", bg2d.count_site},
        {"startcol_site", bg2d.startcol_site},
        {"startx_site", bg2d.startx_site},
        {"stream_left_site", bg2d.stream_left_site},
        {"stream_right_site", bg2d.stream_right_site},
        {"bufbase_site", bg2d.bufbase_site},
        {"cap_site", bg2d.cap_site},
        {"layer_base", bg2d.layer_base},
        {"ring_base", bg2d.ring_base},
        {"map_size_addr", bg2d.map_size_addr},
        {"layer_stride_addr", bg2d.layer_stride_addr},
    };
    for (const auto& [key, address] : addresses) read_optional_hex(table, key, "widescreen.bg2d", address);
    bg2d.ring_cols = read_bg2d_positive(table, "ring_cols", bg2d.ring_cols);
    bg2d.layer_count = read_bg2d_positive(table, "layer_count", bg2d.layer_count);
    bg2d.layer_struct_stride = read_bg2d_positive(table, "layer_struct_stride", bg2d.layer_struct_stride);
    bg2d.packet_cap = read_bg2d_positive(table, "packet_cap", bg2d.packet_cap);
    if (!std::has_single_bit(bg2d.ring_cols)) refuse("widescreen.bg2d.ring_cols must be a power of two");
    read_optional_hex(table, "init_func", "widescreen.bg2d", bg2d.init_func);
}

void read_widescreen(GameConfig& config, const toml::value& document) {
    const toml::value* widescreen = find_key(document, "widescreen");
    if (!widescreen) return;
    read_own_keys(config, *widescreen);
    if (const toml::value* cull = find_key(*widescreen, "cull")) read_cull_sites(config, *cull);
    if (const toml::value* bg2d = find_key(*widescreen, "bg2d")) read_bg2d(config.bg2d, *bg2d);
    if (const toml::value* backdrop = find_key(*widescreen, "backdrop")) {
        read_optional_hex_list(*backdrop, "x_sites", "widescreen.backdrop", config.backdrop_x_sites);
        read_optional_hex_list(*backdrop, "unsquash_funcs", "widescreen.backdrop",
                               config.backdrop_unsquash_funcs);
    }
    if (const toml::value* dome = find_key(*widescreen, "dome"))
        read_optional_hex_list(*dome, "call_sites", "widescreen.dome", config.dome_call_sites);
}

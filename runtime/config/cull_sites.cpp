// [widescreen.cull]: the instructions at which the game culls, clips or bounds against its 4:3 screen.
#include "config/game_sections.h"

// Reads the culling settings into GameConfig: plain address lists, records that pair an address
// with the instruction word expected there, pixel guards, screen sizes and two switches.
// read_cull_sites calls one reader per group and hands the nested aspect_cone table to
// read_aspect_cone. The record readers work alike: they test the expected word's encoding with
// masks, refuse an address already seen and append the record. Each has its own set of seen
// addresses, so one address may stand in several lists.
constexpr const char* SECTION = "widescreen.cull";

static void read_site_lists(GameConfig& config, const toml::value& cull) {
    // Pairs each key with a reference to the configuration's own vector, so the loop below fills
    // it directly. A new list needs a row here and a line in hash_cull_sites, or the hash does not
    // notice it.
    const struct {
        const char* key;
        std::vector<u32>& sites;
    } lists[] = {
        {"bias_sites", config.bias_sites},
        {"bias_lower_sites", config.bias_lower_sites},
        {"range_sites", config.range_sites},
        {"a1_sites", config.a1_sites},
        {"screen_x_sites", config.screen_x_sites},
        {"slti_sites", config.slti_sites},
        {"slti_lower_sites", config.slti_lower_sites},
        {"bltz_sites", config.bltz_sites},
        {"negsub_sites", config.negsub_sites},
        {"vxrange_sites", config.vxrange_sites},
        {"depth_sites", config.depth_sites},
        {"plane_nx_sites", config.plane_nx_sites},
        {"xclip_load_sites", config.xclip_load_sites},
        {"nclip_keep_sites", config.nclip_keep_sites},
        {"nclip_exact_sites", config.nclip_exact_sites},
        {"branch_keep_sites", config.branch_keep_sites},
        {"bgez_sites", config.bgez_sites},
        {"clip_edge_x_load_sites", config.clip_edge_x_load_sites},
    };
    for (const auto& [key, sites] : lists) read_optional_hex_list(cull, key, SECTION, sites);
}

static void read_masked_rejects(GameConfig& config, const toml::value& cull) {
    constexpr const char* section = "widescreen.cull.masked_reject";
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(cull, "masked_reject")) {
        MaskedRejectDecl reject;
        reject.address = read_hex(entry, "address", section);
        reject.expected = read_hex(entry, "expected", section);
        reject.reject_mask = read_hex(entry, "reject_mask", section);
        // The mask keeps the opcode and rt, so this accepts BNE with rt as the zero register and
        // any offset. 0x14400005 passes with rs = 2.
        bool is_bne_zero = (reject.expected & 0xFC1F0000) == 0x14000000;
        u32 rs = reject.expected >> 21 & 31;
        // With rs = 0 the branch would compare zero with zero and never be taken.
        if (reject.address & 3 || !is_bne_zero || rs == 0 || reject.reject_mask == 0)
            refuse("masked_reject needs aligned BNE reg,zero and nonzero reject_mask");
        if (!seen.add(reject.address)) refuse("duplicate masked_reject address");
        config.masked_reject.push_back(reject);
        // Tested after the append, so 256 entries pass and the 257th is refused.
        if (config.masked_reject.size() > 256) refuse("masked_reject supports at most 256 sites");
    }
}

static void read_keeps(GameConfig& config, const toml::value& cull) {
    constexpr const char* section = "widescreen.cull.keep";
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(cull, "keep")) {
        CullKeepDecl keep;
        keep.address = read_hex(entry, "address", section);
        keep.expected = read_hex(entry, "expected", section);
        keep.result = toml::find<u32>(entry, "result");
        // Each mask leaves out the lowest bit of the deciding field, which tells signed from
        // unsigned: functions 0x2A and 0x2B both pass, as do opcodes 0x0A and 0x0B.
        bool is_slt = (keep.expected & 0xFC00003E) == 0x2A,
             is_slti = (keep.expected & 0xF8000000) == 0x28000000;
        if (!is_slt && !is_slti)
            refuse_in(config, "[[widescreen.cull.keep]] expected must be SLT/SLTU/SLTI/SLTIU");
        // A set-less-than instruction writes only 0 or 1, so the fixed result must be one of
        // these.
        if (keep.result > 1) refuse_in(config, "[[widescreen.cull.keep]] result must be 0 or 1");
        if (!seen.add(keep.address))
            refuse_in(config, "duplicate [[widescreen.cull.keep]] address 0x{:08X}", keep.address);
        config.cull_keep.push_back(keep);
    }
}

static void read_angles(GameConfig& config, const toml::value& cull) {
    constexpr const char* section = "widescreen.cull.angle";
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(cull, "angle")) {
        CullAngleDecl angle;
        angle.address = read_hex(entry, "address", section);
        angle.expected = read_hex(entry, "expected", section);
        bool is_addi_zero = (angle.expected & 0xFBE00000) == 0x20000000; // ADDI or ADDIU with rs = 0
        // Adding to the zero register loads a constant, and that constant is the angle: 0x24020155
        // loads 0x155, or 341. The cast keeps the sign, so 0xFFFF counts as -1 and is refused.
        if (!is_addi_zero || !in_range((i16)angle.expected, 1, 1023))
            refuse_in(
                config,
                "[[widescreen.cull.angle]] expected must be ADDI/ADDIU rt,zero,imm with imm in [1, 1023]");
        if (angle.address & 3)
            refuse_in(config, "cull-angle address 0x{:08X} is not instruction-aligned", angle.address);
        if (!seen.add(angle.address))
            refuse_in(config, "duplicate cull-angle address 0x{:08X}", angle.address);
        config.cull_angle.push_back(angle);
    }
}

// The check also covers the value already in the configuration when the key is missing.
static void read_guard(const GameConfig& config, const toml::value& cull, const char* key, i32& pixels) {
    read_optional(cull, key, pixels);
    if (!in_range(pixels, 0, 256)) refuse_in(config, "[widescreen.cull] {} must be in [0, 256]", key);
}

// A given list replaces the default one.
static void read_screen_sizes(const toml::value& cull, const char* key, std::vector<u32>& sizes) {
    // Read into a list of its own, so the defaults are neither mixed with the given sizes nor lost
    // when the key is missing.
    std::vector<u32> given;
    if (read_optional_hex_list(cull, key, SECTION, given)) sizes = given;
}

void read_cull_sites(GameConfig& config, const toml::value& cull) {
    read_site_lists(config, cull);
    // Set only when the key exists, so it must not be used outside the branch. The 64-bit type
    // lets the range check see the whole number before it is narrowed.
    i64 width;
    if (read_optional(cull, "clip_edge_width", width)) {
        if (!in_range(width, 1, 1024)) refuse_in(config, "[widescreen.cull] clip_edge_width must be 1..1024");
        config.clip_edge_width = (i32)width;
    }
    read_masked_rejects(config, cull);
    read_keeps(config, cull);
    read_angles(config, cull);
    // The table is optional, but once it is there its own required keys must be present.
    if (const toml::value* section = find_key(cull, "aspect_cone")) read_aspect_cone(config, *section);
    read_guard(config, cull, "guard_pixels", config.guard_pixels);
    read_guard(config, cull, "activation_guard_pixels", config.activation_guard_pixels);
    read_screen_sizes(cull, "screen_w_imms", config.screen_w_imms);
    read_screen_sizes(cull, "screen_h_imms", config.screen_h_imms);
    read_optional(cull, "auto_screen_x", config.auto_screen_x);
    read_optional(cull, "auto_backdrop", config.auto_backdrop);
}

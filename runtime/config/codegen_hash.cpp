// 32-bit FNV-1a over the inputs of code generation. Lists are sorted first, so their order in
// game.toml is free.
#include "config/game_config.h"

#include <algorithm>
#include <tuple>

// Reduces the settings that shape the generated code to one number, so that equal settings give
// equal numbers. codegen_config_hash hands one running state by reference through the helpers, and
// each byte changes it for what follows. Site and record lists begin with their name and count, so
// a value cannot slide unnoticed from one list into the next. The order of calls, the names and
// the order of tuple fields are therefore part of the result: changing one gives a new hash for
// unchanged settings.
constexpr u32 FIRST_STATE = 0x8FA669A6;
// Drops the top three address bits, so 0x80012340, 0xA0012340 and 0x00012340 count as the same
// place.
constexpr u32 PHYSICAL_MASK = 0x1FFFFFFF;

// The XOR comes before the multiplication, as FNV-1a requires. The unsigned product wraps at 32
// bits.
static void hash_byte(u32& state, u8 byte) { state = (state ^ byte) * 0x01000193; }

// Feeds the lowest byte first whatever the host's byte order: 0x80010000 goes in as 00, 00, 01,
// 80.
static void hash_u32(u32& state, u32 value) {
    for (u32 shift = 0; shift < 32; shift += 8) hash_byte(state, (u8)(value >> shift));
}

// The loop tests after hashing, so the closing zero goes in too. It separates the name from the
// bytes that follow.
static void hash_name(u32& state, const char* name) {
    do hash_byte(state, (u8)*name);
    while (*name++);
}

// Takes the list by value, because it sorts it and removes duplicates while the configuration
// keeps its own order. The list 0x30, 0x10, 0x30 is hashed as count 2, then 0x10 and 0x30.
static void hash_site_list(u32& state, const char* name, std::vector<u32> sites) {
    std::sort(sites.begin(), sites.end());
    sites.erase(std::unique(sites.begin(), sites.end()), sites.end());
    hash_name(state, name);
    hash_u32(state, (u32)sites.size());
    for (u32 site : sites) hash_u32(state, site);
}

// `fields` turns a record into the tuple of its hashed values, by which the records are sorted too.
template <typename Record, typename Fields>
static void hash_records(u32& state, const char* name, const std::vector<Record>& records, Fields fields) {
    // decltype does not evaluate its operand, so records[0] is harmless for an empty list.
    std::vector<decltype(fields(records[0]))> rows;
    for (const Record& record : records) rows.push_back(fields(record));
    // Tuples compare field by field, so rows sort by address first and later fields settle ties.
    // Duplicates stay, unlike in hash_site_list.
    std::sort(rows.begin(), rows.end());
    hash_name(state, name);
    hash_u32(state, (u32)rows.size());
    // The comma fold runs from left to right, so the fields are hashed in tuple order.
    for (const auto& row : rows) std::apply([&](auto... values) { (hash_u32(state, values), ...); }, row);
}

static void hash_cull_sites(u32& state, const GameConfig& config) {
    hash_site_list(state, "cull_bias", config.bias_sites);
    // Left out altogether when empty, whereas its neighbours then still add their name and a count
    // of 0. Hashing it unconditionally would change the result for every configuration without
    // such sites.
    if (!config.bias_lower_sites.empty()) hash_site_list(state, "cull_bias_lower", config.bias_lower_sites);
    hash_site_list(state, "cull_range", config.range_sites);
    hash_site_list(state, "cull_a1", config.a1_sites);
    hash_site_list(state, "cull_screen_x", config.screen_x_sites);
    hash_site_list(state, "cull_slti", config.slti_sites);
    hash_site_list(state, "cull_slti_lower", config.slti_lower_sites);
    hash_site_list(state, "cull_bltz", config.bltz_sites);
    hash_site_list(state, "cull_negsub", config.negsub_sites);
    hash_site_list(state, "cull_vxrange", config.vxrange_sites);
    hash_site_list(state, "cull_depth", config.depth_sites);
    hash_site_list(state, "cull_plane_nx", config.plane_nx_sites);
    hash_site_list(state, "cull_xclip_load", config.xclip_load_sites);
    hash_site_list(state, "cull_nclip_keep", config.nclip_keep_sites);
    hash_site_list(state, "cull_nclip_exact", config.nclip_exact_sites);
    hash_site_list(state, "cull_branch_keep", config.branch_keep_sites);
    hash_site_list(state, "cull_w_imms", config.screen_w_imms);
    hash_site_list(state, "cull_h_imms", config.screen_h_imms);
    hash_site_list(state, "backdrop_x", config.backdrop_x_sites);
    hash_site_list(state, "backdrop_unsquash", config.backdrop_unsquash_funcs);
    if (!config.bgez_sites.empty()) hash_site_list(state, "cull_bgez", config.bgez_sites);
    if (!config.clip_edge_x_load_sites.empty()) {
        hash_site_list(state, "cull_clip_edge_x_load", config.clip_edge_x_load_sites);
        // The width counts only when there are sites that use it. A clip_edge_width of 0 means the
        // first width as listed, not the smallest: 512, 320 gives 512.
        u32 default_width = config.screen_w_imms.empty() ? 320 : config.screen_w_imms[0];
        hash_u32(state, config.clip_edge_width ? (u32)config.clip_edge_width : default_width);
    }
}

static void hash_aspect_cone(u32& state, const GameConfig& config) {
    hash_records(state, "aspect_cone", config.aspect_cone_sites, [](const AspectConeSiteDecl& site) {
        // The types are spelled out because queue_guard is made a number here along with the
        // others.
        return std::tuple<u32, u32, u32, u32, u32, u32, u32, u32>(
            site.address, site.expected, site.cosine_threshold, site.object_reg, site.x_reg, site.z_reg,
            site.y_reg, site.queue_guard);
    });
    const AspectConeDecl& cone = config.aspect_cone;
    // Hashed even without sites, and without a name or count, since the number of values is fixed.
    // The triples below keep their order, because the index ties a queue's address, capacity and
    // mask together.
    for (u32 value : {cone.forward_addr, cone.object_type_offset, cone.object_reg, cone.x_reg, cone.z_reg,
                      cone.y_reg, cone.hysteresis_pixels, cone.queue_reserve})
        hash_u32(state, value);
    for (u32 address : cone.queue_count_addrs) hash_u32(state, address);
    for (u32 capacity : cone.queue_capacities) hash_u32(state, capacity);
    for (u32 mask : cone.queue_type_masks) hash_u32(state, mask);
}

static void hash_records_of_sites(u32& state, const GameConfig& config) {
    hash_records(state, "signed_x_bounds", config.signed_x_bounds,
                 [](const SignedXBoundDecl& bound) { return std::tuple(bound.address, bound.expected); });
    hash_records(state, "cull_keep", config.cull_keep, [](const CullKeepDecl& keep) {
        return std::tuple(keep.address, keep.expected, keep.result);
    });
    hash_records(state, "cull_angle", config.cull_angle,
                 [](const CullAngleDecl& angle) { return std::tuple(angle.address, angle.expected); });
    hash_aspect_cone(state, config);
    hash_records(state, "instruction_patches", config.patches, [](const RecompilerPatch& patch) {
        // Patches, like masked rejects, are compared by physical address; the other records use
        // the address as written.
        return std::tuple(patch.address & PHYSICAL_MASK, patch.expected, patch.replacement);
    });
}

u32 codegen_config_hash(const GameConfig& config) {
    u32 state = FIRST_STATE;
    hash_site_list(state, "sprite_tag_funcs", config.sprite_tag_funcs);
    hash_site_list(state, "mod_function_entry_funcs", config.mod_function_entry_funcs);
    if (!config.masked_reject.empty())
        hash_records(state, "cull_masked_reject", config.masked_reject, [](const MaskedRejectDecl& reject) {
            return std::tuple(reject.address & PHYSICAL_MASK, reject.expected, reject.reject_mask);
        });
    hash_site_list(state, "mod_instruction_sites", config.mod_instruction_sites);
    hash_cull_sites(state, config);
    hash_name(state, "flags");
    // The name sets these five single settings apart from the lists before them. A new setting
    // belongs here only if it changes the generated code, since it changes the hash for all
    // configurations.
    for (u32 value : {(u32)config.auto_screen_x, (u32)config.auto_backdrop, config.bg2d.init_func,
                      (u32)config.guard_pixels, (u32)config.activation_guard_pixels})
        hash_u32(state, value);
    hash_records_of_sites(state, config);
    hash_name(state, "load_charge_batch");
    hash_u32(state, config.load_charge_batch);
    // Sorted in a copy but not freed of duplicates, so naming a function twice gives another hash.
    // The name hashed above also covers this list.
    std::vector<u32> functions = config.load_charge_batch_funcs;
    std::sort(functions.begin(), functions.end());
    hash_u32(state, (u32)functions.size());
    for (u32 function : functions) hash_u32(state, function);
    return state;
}

// [widescreen.cull.aspect_cone]: the game's test of whether an object lies in the view cone, and the queues
// into which it sorts the objects that do.
#include "config/game_sections.h"

// Fills config.aspect_cone from the table and config.aspect_cone_sites from its entries, and
// refuses values that break a range, alignment or encoding rule. read_aspect_cone leads through
// it: single numbers, then the three triples that describe the queues, then a check across them,
// then the sites. The order matters, because check_queues compares against queue_reserve from
// read_numbers, and read_site takes its default registers from the finished table. Index i means
// the same queue in all three triples.
constexpr const char* SECTION = "widescreen.cull.aspect_cone";
constexpr const char* SITES = "widescreen.cull.aspect_cone.sites";

// An integer, or the fallback when the key is missing or holds something else.
static i64 integer_or(const toml::value& table, const char* key, i64 fallback) {
    const toml::value* found = find_key(table, key);
    return found && found->is_integer() ? found->as_integer() : fallback;
}

// Has to come before the copying loops, which index elements 0 to 2 without looking at the size.
static void require_three(const GameConfig& config, const char* key, size_t count) {
    if (count != 3)
        refuse_in(config, "[widescreen.cull.aspect_cone] {} must contain exactly three values", key);
}

// The values are written as hexadecimal strings. The full key, such as
// widescreen.cull.aspect_cone.queue_type_masks, goes along for the error message.
static void read_aspect_cone_triple(const GameConfig& config, const toml::value& section, const char* key,
                                    u32 (&out)[3]) {
    auto texts = toml::find<std::vector<std::string>>(section, key);
    require_three(config, key, texts.size());
    for (u32 i = 0; i < 3; i++) out[i] = (u32)parse_hex_field(texts[i], fmt::format("{}.{}", SECTION, key));
}

static void read_capacities(const GameConfig& config, const toml::value& section, u32 (&out)[3]) {
    auto capacities = toml::find<std::vector<i32>>(section, "queue_capacities");
    require_three(config, "queue_capacities", capacities.size());
    // The values are read as signed numbers so that a negative one is caught here; -1 cast at once
    // would become 4294967295. The upper limit follows in check_queues.
    for (u32 i = 0; i < 3; i++) {
        if (capacities[i] < 0)
            refuse_in(config, "[widescreen.cull.aspect_cone] {} values must be non-negative",
                      "queue_capacities");
        out[i] = (u32)capacities[i];
    }
}

static void read_numbers(const GameConfig& config, AspectConeDecl& cone, const toml::value& section) {
    cone.forward_addr = read_hex(section, "forward_addr", SECTION);
    cone.object_type_offset = toml::find<u32>(section, "object_type_offset");
    cone.object_reg = toml::find<u32>(section, "object_reg");
    cone.x_reg = toml::find<u32>(section, "x_reg");
    cone.z_reg = toml::find<u32>(section, "z_reg");
    cone.y_reg = toml::find<u32>(section, "y_reg");
    // These two keys are optional and default to 0, unlike the ones above. The cast turns -1 into
    // 0xFFFFFFFF, so the single upper limit of 256 below refuses negative values too.
    cone.hysteresis_pixels = (u32)integer_or(section, "hysteresis_pixels", 0);
    cone.queue_reserve = (u32)integer_or(section, "queue_reserve", 0);
    if (cone.object_type_offset > 65535)
        refuse_in(config, "[widescreen.cull.aspect_cone] object_type_offset must be in [0, 65535]");
    if (cone.x_reg > 31 || cone.object_reg > 31 || cone.z_reg > 31 || cone.y_reg > 31)
        refuse_in(config, "[widescreen.cull.aspect_cone] register indices must be in [0, 31]");
    if (cone.hysteresis_pixels > 256 || cone.queue_reserve > 256)
        refuse_in(config,
                  "[widescreen.cull.aspect_cone] hysteresis_pixels and queue_reserve must be in [0, 256]");
    if (cone.forward_addr & 1)
        refuse_in(config, "[widescreen.cull.aspect_cone] forward_addr must be halfword-aligned");
}

static void check_queues(const GameConfig& config, const AspectConeDecl& cone) {
    u32 masks = 0;
    for (u32 i = 0; i < 3; i++) {
        if (cone.queue_count_addrs[i] & 1)
            refuse_in(config,
                      "[widescreen.cull.aspect_cone] queue_count_addrs values must be halfword-aligned");
        // 32767 is the largest signed 16-bit number. A capacity of 0 is refused as well, so a
        // queue cannot be switched off this way.
        if (!in_range(cone.queue_capacities[i], 1, 32767))
            refuse_in(config, "[widescreen.cull.aspect_cone] queue_capacities values must be in [1, 32767]");
        // The reserve must leave at least one place: with a reserve of 64, a capacity of 64 is
        // refused and 65 passes.
        if (cone.queue_reserve >= cone.queue_capacities[i])
            refuse_in(
                config,
                "[widescreen.cull.aspect_cone] queue_reserve must be smaller than every queue capacity");
        // Each type bit may belong to one queue only. After masks 0x3 and 0x4 the union is 0x7, so
        // a third mask of 0x2 is refused. A zero mask overlaps nothing and passes.
        if (masks & cone.queue_type_masks[i])
            refuse_in(config, "[widescreen.cull.aspect_cone] queue_type_masks must not overlap");
        masks |= cone.queue_type_masks[i];
    }
}

// The fallback is the table's register, which a site overrides only for itself.
static u32 read_site_register(const GameConfig& config, const toml::value& entry, const char* key,
                              u32 fallback) {
    u32 number = fallback;
    read_optional(entry, key, number);
    if (number > 31) refuse_in(config, "[[widescreen.cull.aspect_cone.sites]] {} must be in [0, 31]", key);
    return number;
}

static AspectConeSiteDecl read_site(const GameConfig& config, const toml::value& entry) {
    const AspectConeDecl& cone = config.aspect_cone;
    AspectConeSiteDecl site;
    site.address = read_hex(entry, "address", SITES);
    site.expected = read_hex(entry, "expected", SITES);
    // SLTI is known by its opcode in the top six bits. SLT has opcode 0, so its shift amount and
    // function bits are compared too, while the register fields are ignored. The unsigned forms
    // SLTIU and SLTU do not match.
    bool is_slti = site.expected >> 26 == 0x0A, is_slt = (site.expected & 0xFC0007FF) == 0x2A;
    if (!is_slti && !is_slt)
        refuse_in(config, "[[widescreen.cull.aspect_cone.sites]] expected must be signed SLTI or SLT");
    // SLTI carries its threshold in the low 16 bits: 0x28620200 gives 0x200, or 512. SLT compares
    // two registers and has none, so its default of 0 fails the range check unless the key is
    // given. A negative immediate such as 0xFF00 reads as 65280 and fails as well.
    i64 threshold = integer_or(entry, "cosine_threshold", is_slti ? site.expected & 0xFFFF : 0);
    if (!in_range(threshold, 1, 1023))
        refuse_in(
            config,
            "[[widescreen.cull.aspect_cone.sites]] cosine_threshold must be in [1, 1023] (and is required for SLT)");
    site.cosine_threshold = (u32)threshold;
    site.object_reg = read_site_register(config, entry, "object_reg", cone.object_reg);
    site.x_reg = read_site_register(config, entry, "x_reg", cone.x_reg);
    site.z_reg = read_site_register(config, entry, "z_reg", cone.z_reg);
    site.y_reg = read_site_register(config, entry, "y_reg", cone.y_reg);
    const toml::value* guard = find_key(entry, "queue_guard");
    // The guard stays on unless the entry holds a boolean false.
    site.queue_guard = guard && guard->is_boolean() ? guard->as_boolean() : true;
    return site;
}

void read_aspect_cone(GameConfig& config, const toml::value& section) {
    AspectConeDecl& cone = config.aspect_cone;
    read_numbers(config, cone, section);
    read_aspect_cone_triple(config, section, "queue_count_addrs", cone.queue_count_addrs);
    read_capacities(config, section, cone.queue_capacities);
    read_aspect_cone_triple(config, section, "queue_type_masks", cone.queue_type_masks);
    check_queues(config, cone);

    SeenAddresses seen;
    for (const toml::value& entry : find_entries(section, "sites")) {
        AspectConeSiteDecl site = read_site(config, entry);
        if (site.address & 3)
            refuse_in(config, "aspect-cone address 0x{:08X} is not instruction-aligned", site.address);
        if (!seen.add(site.address))
            refuse_in(config, "duplicate aspect-cone address 0x{:08X}", site.address);
        config.aspect_cone_sites.push_back(site);
    }
    // After a normal return there is at least one site, so the table's presence means that some
    // instruction uses it.
    if (config.aspect_cone_sites.empty())
        refuse_in(config, "[widescreen.cull.aspect_cone] requires at least one [[...sites]] entry");
}

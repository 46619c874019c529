// What code generation is told: its input and output files, the words it patches, and the guest functions and
// instructions that need special treatment; then where the game waits for the vertical blank.
#include "base/data_files.h"
#include "config/game_sections.h"

namespace fs = std::filesystem;

static const toml::value& recompiler_table(const GameConfig& config, const toml::value& document) {
    const toml::value* table = find_key(document, "recompiler");
    if (!table) refuse_in(config, "missing [recompiler] block");
    return *table;
}

// "data/GAME.EXE" gives "GAME".
static std::string default_out_stem(const std::string& exe_text) {
    std::string name = fs::path(exe_text).filename().string();
    std::string ending = ascii_lower(name.substr(name.size() - std::min<size_t>(4, name.size())));
    return ending == ".bin" || ending == ".exe" ? name.substr(0, name.size() - 4) : name;
}

static void read_patches(GameConfig& config, const toml::value& recompiler) {
    constexpr const char* section = "recompiler.patch";
    std::set<std::string> ids;
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(recompiler, "patch")) {
        RecompilerPatch patch;
        patch.id = toml::find<std::string>(entry, "id");
        patch.address = read_hex(entry, "address", section);
        patch.expected = read_hex(entry, "expected", section);
        patch.replacement = read_hex(entry, "replacement", section);
        read_optional(entry, "note", patch.note);
        if (patch.id.empty()) refuse("recompiler.patch.id must not be empty");
        if (patch.address & 3)
            refuse_in(config, "recompiler patch '{}' address 0x{:08X} is not instruction-aligned", patch.id,
                      patch.address);
        if (!ids.insert(patch.id).second)
            refuse_in(config, "duplicate [[recompiler.patch]] id '{}'", patch.id);
        if (!seen.add(patch.address))
            refuse_in(
                config,
                "duplicate [[recompiler.patch]] physical address 0x{:08X} (KUSEG/KSEG aliases are one site)",
                patch.address & 0x1FFFFFFF);
        config.patches.push_back(std::move(patch));
    }
}

void read_recompiler_inputs(GameConfig& config, const toml::value& document, const std::string& exe_text) {
    const toml::value& recompiler = recompiler_table(config, document);
    auto read_path = [&](const char* key, fs::path& out) {
        std::string text;
        bool present = read_optional(recompiler, key, text);
        if (present) out = resolve_against_dir(config.project_root, text);
        return present;
    };
    if (!read_path("seeds", config.seeds)) refuse_in(config, "[recompiler] missing 'seeds' field");
    read_path("bios_thunks", config.bios_thunks);
    read_path("bios_config", config.bios_config);
    if (!read_path("out_dir", config.out_dir))
        config.out_dir = resolve_against_dir(config.project_root, "generated");
    read_optional(recompiler, "strict", config.strict);
    read_optional(recompiler, "discovery", config.discovery);
    if (config.discovery != "whole-image" && config.discovery != "reachable")
        refuse_in(config, "[recompiler].discovery must be 'whole-image' or 'reachable'");
    if (!read_optional(recompiler, "out_stem", config.out_stem)) config.out_stem = default_out_stem(exe_text);
    read_patches(config, recompiler);
}

static bool is_aligned_main_ram(u32 address) { return address <= 0xBFFFFFFF && !(address & 0x1F800003); }

void read_codegen_lists(GameConfig& config, const toml::value& document) {
    if (const toml::value* video = find_key(document, "video"))
        read_optional(*video, "offer_vulkan", config.offer_vulkan);
    if (const toml::value* shards = find_key(document, "data_shards"))
        read_optional_hex_list(*shards, "funcs", "data_shards", config.data_shard_funcs);

    constexpr const char* section = "recompiler";
    const toml::value& recompiler = recompiler_table(config, document);
    std::vector<std::string> sites;
    read_optional(recompiler, "mod_instruction_sites", sites);
    for (const std::string& text : sites) {
        u32 site = (u32)parse_hex_field(text, "recompiler.mod_instruction_sites");
        if (!is_aligned_main_ram(site)) refuse("mod instruction site must be aligned main RAM");
        config.mod_instruction_sites.push_back(site);
    }
    read_optional_hex_list(recompiler, "mod_function_entry_funcs", section, config.mod_function_entry_funcs);
    read_optional_hex_list(recompiler, "hot_funcs", section, config.hot_funcs);
    read_optional(recompiler, "load_charge_batch", config.load_charge_batch);
    read_optional_hex_list(recompiler, "load_charge_batch_funcs", section, config.load_charge_batch_funcs);
    if (config.load_charge_batch && config.load_charge_batch_funcs.empty())
        config.load_charge_batch_funcs = config.hot_funcs;
}

void read_vsync_query(GameConfig& config, const toml::value& document) {
    const toml::value* load_accel = find_key(document, "load_accel");
    const toml::value* query = load_accel ? find_key(*load_accel, "vsync_query") : nullptr;
    if (!query) return;

    const struct {
        const char* key;
        u32& address;
    } addresses[] = {
        {"func", config.vsync_query_func},
        {"counter_addr", config.vsync_query_counter_addr},
        {"gpustat_ptr_addr", config.vsync_query_gpustat_ptr_addr},
        {"timer1_ptr_addr", config.vsync_query_timer1_ptr_addr},
        {"timer1_cache_addr", config.vsync_query_timer1_cache_addr},
    };
    size_t present = 0;
    for (const auto& [key, address] : addresses) present += find_key(*query, key) != nullptr;
    if (present == 0) return; // the horizon sites mean nothing without the query
    if (present != std::size(addresses))
        refuse_in(
            config,
            "[load_accel.vsync_query] func, counter_addr, gpustat_ptr_addr, timer1_ptr_addr, and timer1_cache_addr must be set together");

    constexpr const char* section = "load_accel.vsync_query";
    for (const auto& [key, address] : addresses) address = read_hex(*query, key, section);
    read_optional_hex_list(*query, "event_horizon_sites", section, config.event_horizon_sites);
    read_optional_hex_list(*query, "event_horizon_extra_sites", section, config.event_horizon_extra_sites);
    read_optional(*query, "event_horizon_any", config.event_horizon_any);
}

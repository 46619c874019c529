// [localization], [runtime] and [quillet_timing] of game.toml; later keys overwrite earlier ones.
#include "config/runtime_config.h"

#include "base/data_files.h"
#include "config/game_sections.h"

#include <algorithm>
#include <cstdio>

constexpr i64 LBA_MAX = 0x7FFFFFFF;

static void read_localization(RuntimeConfig& out, const toml::value& section) {
    read_optional(section, "language", out.language);
    read_optional(section, "default", out.language);
    const toml::value* languages = find_key(section, "languages");
    if (!languages || !languages->is_array()) return;
    for (const toml::value& entry : languages->as_array()) {
        LanguageEntry language;
        read_optional(entry, "code", language.code);
        if (language.code.empty()) continue;
        language.label = language.code;
        read_optional(entry, "label", language.label);
        out.languages.push_back(std::move(language));
    }
}

static void read_warm_cd_route(RuntimeConfig& out, const toml::value& table, const std::string& context) {
    if (!find_key(table, "arm_lba") || !find_key(table, "lbas"))
        refuse("{} arm_lba and lbas are required", context);
    WarmCdRoute route;
    i64 arm_lba = toml::find<i64>(table, "arm_lba");
    if (!in_range(arm_lba, 0, LBA_MAX)) refuse("{} arm_lba out of range: {}", context, arm_lba);
    route.arm_lba = (u32)arm_lba;
    auto lbas = toml::find<std::vector<i64>>(table, "lbas");
    if (!in_range((i64)lbas.size(), 1, 64)) refuse("{} lbas must contain 1..64 entries", context);
    for (i64 lba : lbas) {
        if (!in_range(lba, 0, LBA_MAX)) refuse("{} LBA out of range: {}", context, lba);
        route.lbas.push_back((u32)lba);
    }
    i64 per_frame = route.instant_max_per_frame;
    read_optional(table, "instant_max_per_frame", per_frame);
    if (!in_range(per_frame, 1, 4096))
        refuse("{} instant_max_per_frame out of range (1..4096): {}", context, per_frame);
    route.instant_max_per_frame = (u32)per_frame;
    for (const WarmCdRoute& other : out.warm_cd_routes)
        if (other.arm_lba == route.arm_lba && other.lbas[0] == route.lbas[0])
            refuse("{} duplicates route arm {} / first LBA {}", context, route.arm_lba, route.lbas[0]);
    out.warm_cd_routes.push_back(std::move(route));
}

static void read_warm_cd_routes(RuntimeConfig& out, const toml::value& section) {
    if (const toml::value* route = find_key(section, "warm_cd_route")) {
        fprintf(stderr,
                "vantrel: warning: [runtime.warm_cd_route] is deprecated; use [[runtime.warm_cd_routes]]\n");
        read_warm_cd_route(out, *route, "[runtime.warm_cd_route]");
    }
    const toml::value* routes = find_key(section, "warm_cd_routes");
    if (!routes) return;
    if (!routes->is_array() || !in_range((i64)routes->as_array().size(), 1, 16))
        refuse("[[runtime.warm_cd_routes]] must contain 1..16 routes");
    u32 index = 0;
    for (const toml::value& route : routes->as_array()) {
        if (!route.is_table()) refuse("[[runtime.warm_cd_routes]] entries must be tables");
        read_warm_cd_route(out, route, fmt::format("[[runtime.warm_cd_routes]] entry {}", index++));
    }
}

// The folder is created below the project, so the text must not lead out of it on any system.
static void check_project_relative(const std::string& text, const char* label) {
    if (text.find('\0') != std::string::npos) refuse("{} must not contain a NUL byte", label);
    auto is_separator = [](char letter) { return letter == '/' || letter == '\\'; };
    auto is_letter = [](char letter) { return (letter | 32) >= 'a' && (letter | 32) <= 'z'; };
    bool has_drive = text.size() > 1 && text[1] == ':' && is_letter(text[0]);
    if (has_drive || (!text.empty() && is_separator(text[0]))) refuse("{} must be project-relative", label);
    for (auto start = text.begin();; start++) {
        auto end = std::find_if(start, text.end(), is_separator);
        if (std::string(start, end) == "..") refuse("{} must stay inside the project", label);
        if (end == text.end()) break;
        start = end;
    }
}

static void read_region_floor(RuntimeConfig& out, const toml::value& section) {
    const toml::value* found = find_key(section, "overlay_region_floor");
    if (!found) return;
    constexpr const char* text =
        "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF physical, KSEG0/KSEG1 prefix allowed): ";
    i64 value;
    if (found->is_string()) {
        value = (u32)parse_hex_field(found->as_string(), "runtime.overlay_region_floor");
    } else {
        value = toml::get<i64>(*found);
        if (!in_range(value, 0, 0xFFFFFFFF)) refuse("{}{}", text, value);
    }
    if (!in_range(value & 0x1FFFFFFF, 0x10000, 0x7FFFFF)) refuse("{}0x{:08X}", text, value);
    out.overlay_region_floor = (u32)value;
    out.has_overlay_region_floor = true;
}

static void read_host_choices(RuntimeConfig& out, const toml::value& section,
                              const std::filesystem::path& project_root) {
    read_optional(section, "language", out.language);
    out.has_debug_port = read_ranged(section, "runtime", "debug_port", 0, 65535, out.debug_port);
    out.has_window_title = read_optional(section, "window_title", out.window_title);
    if (read_optional(section, "controller", out.controller)) {
        out.controller = ascii_lower(out.controller);
        if (out.controller != "dualshock" && out.controller != "digital")
            refuse("[runtime] controller must be 'digital' or 'dualshock', got '{}'", out.controller);
        out.has_controller = true;
    }
    std::string folder;
    out.has_memcard_dir = read_optional(section, "memcard_dir", folder);
    if (out.has_memcard_dir) out.memcard_dir = resolve_against_dir(project_root, folder);
}

static void read_disc_choices(RuntimeConfig& out, const toml::value& section) {
    out.has_disc_speed = read_optional(section, "disc_speed", out.disc_speed);
    out.has_instant_max_per_frame =
        read_ranged(section, "runtime", "instant_max_per_frame", 1, 4096, out.instant_max_per_frame);
    read_warm_cd_routes(out, section);
}

static void read_machine_choices(RuntimeConfig& out, const toml::value& section) {
    read_optional(section, "fast_boot", out.fast_boot);
    read_optional(section, "openbios", out.openbios);
    read_optional(section, "bios_hle", out.bios_hle);
    read_optional(section, "bios_hle_keep_intro", out.bios_hle_keep_intro);
    read_optional(section, "hide_hidden_mod_features", out.hide_hidden_mod_features);
    read_optional(section, "hle_scheduler", out.hle_scheduler);
    read_optional(section, "overlay_cache", out.overlay_cache);
    read_optional(section, "overlay_capture_history", out.overlay_capture_history);
    if (read_optional(section, "overlay_capture_persist_dir", out.overlay_capture_persist_dir))
        check_project_relative(out.overlay_capture_persist_dir, "runtime.overlay_capture_persist_dir");
    out.has_turbo_loads = read_optional(section, "turbo_loads", out.turbo_loads);
    out.has_offer_turbo_loads = read_optional(section, "offer_turbo_loads", out.offer_turbo_loads);
    read_optional(section, "turbo_audio_sink", out.turbo_audio_sink);
    read_optional(section, "idle_skip", out.idle_skip);
}

static void read_overlay_choices(RuntimeConfig& out, const toml::value& section) {
    read_optional(section, "overlay_autocompile_cmd", out.overlay_autocompile_cmd);
    out.has_overlay_autocompile_cmd = !out.overlay_autocompile_cmd.empty();
    read_optional(section, "overlay_autocompile_cmd_tcc", out.overlay_autocompile_cmd_tcc);
    out.has_overlay_autocompile_cmd_tcc = !out.overlay_autocompile_cmd_tcc.empty();
    read_optional(section, "overlay_backend", out.overlay_backend);
    read_region_floor(out, section);
    read_optional_hex_list(section, "overlay_native_block", "runtime", out.overlay_native_block);
}

void load_runtime_config(RuntimeConfig& out, const toml::value& document,
                         const std::filesystem::path& project_root) {
    out = {};
    if (const toml::value* section = find_key(document, "localization")) read_localization(out, *section);
    if (const toml::value* section = find_key(document, "runtime")) {
        read_host_choices(out, *section, project_root);
        read_disc_choices(out, *section);
        read_machine_choices(out, *section);
        read_overlay_choices(out, *section);
    }
    if (const toml::value* section = find_key(document, "quillet_timing")) {
        out.has_quillet_timing = true;
        read_optional(*section, "mode", out.quillet_timing_mode);
        out.quillet_timing_mode = ascii_lower(out.quillet_timing_mode);
        read_ranged(*section, "quillet_timing", "extra_early", 0, 60, out.quillet_timing_extra_early);
        read_ranged(*section, "quillet_timing", "extra_late", 0, 60, out.quillet_timing_extra_late);
    }
    read_presentation_sections(out, document);
}

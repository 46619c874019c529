// The readers behind load_game_config, one a section of game.toml, in the order in which they run. Each takes
// the whole document unless it says otherwise, and throws the message of the first broken rule.
#pragma once

#include "config/game_config.h"
#include "config/toml_file.h"

#include <set>

#include <fmt/format.h>

void read_recompiler_inputs(GameConfig& config, const toml::value& document, const std::string& exe_text);
void read_codegen_lists(GameConfig& config, const toml::value& document);
void read_vsync_query(GameConfig& config, const toml::value& document);
void read_widescreen(GameConfig& config, const toml::value& document);
void read_cull_sites(GameConfig& config, const toml::value& cull);
void read_aspect_cone(GameConfig& config, const toml::value& section);
void load_runtime_config(RuntimeConfig& out, const toml::value& document,
                         const std::filesystem::path& project_root);
void read_presentation_sections(RuntimeConfig& out,
                                const toml::value& document); // [video], [audio], [controller]
void read_draw_distance(GameConfig& config, const toml::value& document);

template <typename... Values>
[[noreturn]] void refuse(fmt::format_string<Values...> text, Values&&... values) {
    throw std::runtime_error(fmt::format(text, std::forward<Values>(values)...));
}

// The message begins with the description's path.
template <typename... Values>
[[noreturn]] void refuse_in(const GameConfig& config, fmt::format_string<Values...> text,
                            Values&&... values) {
    refuse("{}: {}", config.config_path.string(), fmt::format(text, std::forward<Values>(values)...));
}

// Guest addresses that were seen already, whatever segment they are written in.
struct SeenAddresses {
    std::set<u32> physical;
    bool add(u32 address) { return physical.insert(address & 0x1FFFFFFF).second; }
};

// A 64-bit integer within a range of unsigned numbers; negative values lie outside.
inline bool in_range(i64 value, u64 low, u64 high) { return (u64)value >= low && (u64)value <= high; }

// An integer of low..high; the message names the section, the key and the range.
template <typename Number>
bool read_ranged(const toml::value& table, const char* section, const char* key, u64 low, u64 high,
                 Number& out) {
    i64 value;
    if (!read_optional(table, key, value)) return false;
    if (!in_range(value, low, high))
        refuse("[{}] {} out of range ({}..{}): {}", section, key, low, high, value);
    out = (Number)value;
    return true;
}

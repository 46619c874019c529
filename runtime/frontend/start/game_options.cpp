// game_options.toml declares the options; the armed table carries them from the options file into guest
// memory and back at exit.
#include "frontend/start/game_options.h"

#include "base/json_text.h"
#include "base/replace_file.h"
#include "bus/memory_bus.h"
#include "processor/game_entry.h"
#include "processor/hooks.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include <fmt/format.h>

namespace fs = std::filesystem;

constexpr size_t OPTIONS_MAX = 32;
constexpr i64 FORMAT_VERSION = 1;

struct ArmedOption {
    GameOptionDecl decl;
    bool loaded;     // the options file held a value
    bool to_restore; // that value still has to reach the guest
    u32 loaded_value;
};

static struct ArmedTable {
    fs::path path;
    std::vector<ArmedOption> options;
    bool opened, version_rejected;
    int matched, rejected;
} armed;

fs::path game_options_path(const fs::path& folder, const std::string& game_id) {
    if (game_id.find_first_of(std::string_view("/\0", 2)) != std::string::npos)
        throw std::runtime_error(fmt::format("game id '{}' can't name a file", game_id));
    return folder / ((game_id.empty() ? "game" : game_id) + ".options");
}

// The file holds the guest's bytes as an unsigned number; an option with a negative bound means them signed.
static bool in_bounds(const GameOptionDecl& option, i64 value) {
    if (value < 0 || value >> (8 * option.size)) return false;
    if (!option.has_range) return true;
    i64 number = option.min >= 0 ? value : option.size == 1 ? (i8)value : (i16)value;
    return number >= option.min && number <= option.max;
}

static void load_value(const std::string& name, const std::string& text) {
    auto option = std::find_if(armed.options.begin(), armed.options.end(),
                               [&](const ArmedOption& other) { return other.decl.name == name; });
    if (option == armed.options.end()) return;
    char* end;
    i64 value = strtoll(text.c_str(), &end, 0);
    if (end == text.c_str() || !in_bounds(option->decl, value)) {
        armed.rejected++;
        return;
    }
    armed.matched++;
    option->loaded = true;
    option->to_restore = option->decl.init_store_pc != 0;
    option->loaded_value = (u32)value;
}

static void load_options_file() {
    std::error_code error;
    if (!fs::is_regular_file(armed.path, error)) return;
    std::ifstream file(armed.path);
    armed.opened = file.is_open();
    for (std::string line; std::getline(file, line);) {
        size_t equals = line.find('=');
        if (line.empty() || line[0] == '#' || line[0] == '\r' || equals == std::string::npos) continue;
        std::string name = line.substr(0, equals), text = line.substr(equals + 1);
        if (name != "format_version") {
            load_value(name, text);
        } else if (strtoll(text.c_str(), nullptr, 0) > FORMAT_VERSION) {
            armed.version_rejected = true;
            break;
        }
    }
    if (!armed.version_rejected) return;
    armed.matched = 0;
    for (ArmedOption& option : armed.options) option.loaded = option.to_restore = false;
}

void game_options_arm(const fs::path& path, const std::vector<GameOptionDecl>& options) {
    armed = {};
    armed.path = path;
    for (const GameOptionDecl& option : options) {
        if (armed.options.size() == OPTIONS_MAX) break;
        armed.options.push_back({option, false, false, 0});
        armed.options.back().decl.name.resize(std::min(option.name.size(), GAME_OPTION_NAME_BYTES));
    }
    if (!armed.options.empty()) load_options_file();
}

static u32 guest_value(const GameOptionDecl& option) {
    u32 value = 0;
    for (i32 byte = 0; byte < option.size; byte++) value |= (u32)psx_read8(option.addr + byte) << (8 * byte);
    return value;
}

// The game has just stored `width` bytes: when that was an option's default, the player's value replaces it.
static void restore_after_store(u32 address, u32 width) {
    for (ArmedOption& option : armed.options) {
        u32 offset = (option.decl.addr & 0x1FFFFFFF) - (address & 0x1FFFFFFF);
        if (!option.to_restore || option.decl.init_store_pc != store_pc || offset >= width) continue;
        option.to_restore = false;
        for (i32 byte = 0; byte < option.decl.size; byte++)
            psx_write8(option.decl.addr + byte, option.loaded_value >> (8 * byte) & 0xFF);
    }
}

static bool restoring() {
    return std::any_of(armed.options.begin(), armed.options.end(),
                       [](const ArmedOption& option) { return option.to_restore; });
}

// The context's own store callbacks return as soon as nothing is left to restore.
template <void (*Store)(u32, u32), void (*CpuContext::*Callback)(u32, u32), u32 Width>
static void watched_store(u32 address, u32 value) {
    Store(address, value);
    restore_after_store(address, Width);
    if (!restoring()) current_ctx->*Callback = Store;
}

// A state brings the values that its player chose, unless it is older than the game's start.
static void keep_loaded_state() {
    if (!game_entry_reached()) return;
    for (ArmedOption& option : armed.options) option.to_restore = false;
}

void game_options_restore_into(CpuContext* ctx) {
    if (!restoring()) return;
    watch_state_loads(keep_loaded_state);
    ctx->write8 = watched_store<psx_write8, &CpuContext::write8, 1>;
    ctx->write16 = watched_store<psx_write16, &CpuContext::write16, 2>;
    ctx->write32 = watched_store<psx_write32, &CpuContext::write32, 4>;
}

void game_options_save() {
    // Before the game's entry its memory holds none of its choices; a newer version's file isn't
    // ours to write.
    if (armed.options.empty() || !game_entry_reached() || armed.version_rejected) return;
    std::string text = fmt::format(
        "# Persistent game options. Written by the runtime on exit.\nformat_version={}\n", FORMAT_VERSION);
    bool any_set = armed.matched > 0;
    for (const ArmedOption& option : armed.options) {
        u32 value = option.to_restore ? option.loaded_value : guest_value(option.decl);
        any_set |= value != 0;
        text += fmt::format("{}={}\n", option.decl.name, value);
    }
    if (!any_set) return;
    std::string reason = replace_file(armed.path, text);
    if (!reason.empty())
        fprintf(stderr, "vantrel: game options not saved to %s: %s\n", armed.path.c_str(), reason.c_str());
}

// Fields that the buffer has no room for are left out, and so is a path.
int game_options_status_json(char* buffer, int capacity) {
    JsonText json = {buffer, capacity, (int)strlen("\",\"fields\":[]}") + 1};
    if (!json.add(
            "{\"count\":%zu,\"have_file\":%d,\"fopen\":%d,\"matched\":%d,\"rejected\":%d,\"version_rejected\":%d,\"format_version\":%d,\"path\":\"",
            armed.options.size(), armed.matched > 0, armed.opened, armed.matched, armed.rejected,
            armed.version_rejected, (int)FORMAT_VERSION))
        return json.end("{}");
    json.add("%s", json_escape(armed.path.generic_string()).c_str());
    json.room_for_end = (int)strlen("]}") + 1;
    json.add("\",\"fields\":[");
    const char* separator = "";
    for (const ArmedOption& option : armed.options) {
        const GameOptionDecl& decl = option.decl;
        if (!json.add(
                "%s{\"name\":\"%s\",\"addr\":\"0x%08X\",\"size\":%d,\"min\":%d,\"max\":%d,\"loaded\":%u,\"valid\":%d,\"cur\":%u}",
                separator, json_escape(decl.name).c_str(), decl.addr, decl.size,
                (int)(decl.has_range ? decl.min : INT_MIN), (int)(decl.has_range ? decl.max : INT_MAX),
                option.loaded_value, option.loaded, guest_value(decl)))
            break;
        separator = ",";
    }
    return json.end("]}");
}

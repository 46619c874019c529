// Reads game_options.toml. One bad declaration discards the whole file.
#include "config/game_option_decls.h"
#include "config/toml_file.h"

#include <algorithm>

#include <fmt/format.h>

namespace fs = std::filesystem;

// A name is a key of the options file: one line's text before "=".
static void check_name(const std::string& name) {
    // Letters are compared as unsigned bytes, so the bytes of UTF-8 text, 128 and up, pass while
    // control characters and 127 fail. An empty name passes all_of too, hence the separate test
    // for it below.
    bool printable =
        std::all_of(name.begin(), name.end(), [](u8 letter) { return letter >= ' ' && letter != 127; });
    if (name.empty() || !printable || name[0] == '#' || name == "format_version" ||
        name.find('=') != std::string::npos)
        throw std::runtime_error(fmt::format("game_options [[option]] name '{}' can't be saved", name));
}

// Builds one declaration from its table and checks each field before the next is read, so the
// message names the first broken one. The name comes first because the later messages quote it.
static GameOptionDecl read_option(const toml::value& entry) {
    GameOptionDecl option;
    option.name = toml::find<std::string>(entry, "name");
    check_name(option.name);
    option.addr = (u32)parse_hex_field(toml::find<std::string>(entry, "addr"),
                                       fmt::format("game_options [[option]] '{}' addr", option.name));
    option.size = toml::find<i32>(entry, "size");
    if (option.size != 1 && option.size != 2)
        throw std::runtime_error(
            fmt::format("game_options [[option]] '{}' size must be 1 or 2: {}", option.name, option.size));
    std::string init_store_pc;
    if (read_optional(entry, "init_store_pc", init_store_pc))
        option.init_store_pc =
            (u32)parse_hex_field(init_store_pc, fmt::format("game_options '{}' init_store_pc", option.name));
    // Only "max" switches the range on; a "min" without it is not read. With max = 5 alone the
    // range is 0..5, while max = -1 alone is refused below because min is still 0. Without a range
    // both are 0 and pass.
    option.has_range = read_optional(entry, "max", option.max);
    if (option.has_range) read_optional(entry, "min", option.min);
    if (option.max < option.min)
        throw std::runtime_error(
            fmt::format("game_options '{}' max ({}) < min ({})", option.name, option.max, option.min));
    return option;
}

std::vector<GameOptionDecl> load_game_option_decls(const fs::path& path) {
    std::vector<GameOptionDecl> options;
    std::error_code error;
    // With an error code, exists reports a failed lookup through its result and doesn't throw.
    if (path.empty() || !fs::exists(path, error)) return options;
    toml::value document = read_toml_file(path);
    for (const toml::value& entry : find_entries(document, "option")) {
        GameOptionDecl option = read_option(entry);
        // Names are compared as they are after the cut to 31 bytes: two that differ only from byte
        // 32 on would share one key, so they count as the same name.
        for (const GameOptionDecl& other : options)
            if (other.name.substr(0, GAME_OPTION_NAME_BYTES) == option.name.substr(0, GAME_OPTION_NAME_BYTES))
                throw std::runtime_error(
                    fmt::format("game_options [[option]] '{}' is named twice", option.name));
        options.push_back(std::move(option));
    }
    return options;
}

// game_options.toml: the player's choices that the game keeps only in RAM, by guest address.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

constexpr size_t GAME_OPTION_NAME_BYTES = 31; // longer names are cut

struct GameOptionDecl {
    std::string name;
    u32 addr;
    i32 size;              // bytes, 1 or 2
    u32 init_store_pc = 0; // the game's instruction that stores the default; 0 = the value is never put back
    bool has_range = false;
    i64 min = 0;
    i64 max = 0;
};

// Empty without a file; throws the message of the first broken rule.
std::vector<GameOptionDecl> load_game_option_decls(const std::filesystem::path& path);

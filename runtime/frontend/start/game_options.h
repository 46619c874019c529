// Player choices that the game keeps only in RAM. game_options.toml names them by guest address; they are
// written to a file at exit and put back at the next start, right after the game has set its own defaults.
#pragma once

#include "board/cpu_context.h"
#include "config/game_option_decls.h"

// Where the game's values are kept; throws when `game_id` can't name a file.
std::filesystem::path game_options_path(const std::filesystem::path& folder, const std::string& game_id);

// Takes at most 32 options and reads the values that an earlier run left at `path`.
void game_options_arm(const std::filesystem::path& path, const std::vector<GameOptionDecl>& options);

// Watches the context's stores until every loaded value has been put back.
void game_options_restore_into(CpuContext* ctx);

void game_options_save(); // exit handler

// JSON; answers the whole report's length, so a result at or above `capacity` means that it was cut.
int game_options_status_json(char* buffer, int capacity);

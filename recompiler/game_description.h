// A folder with a game's description, game.toml, and its executable: what a game module is made from. For a
// disc the folder can be made.
#pragma once

#include "game_module.h"

GameModuleInput read_game_folder(const std::filesystem::path& folder);

// Writes the disc's executable and a description without any sites.
void write_game_folder(const std::filesystem::path& disc, const std::filesystem::path& folder);

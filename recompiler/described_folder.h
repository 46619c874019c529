// A game that somebody has described, in a folder with game.toml, executable and whatever else: the build
// takes from there what it needs, and what the program gets, into a folder of its own.
#pragma once

#include <filesystem>

// Leaves game.toml, PROGRAM_FILE and seeds.txt, and what there is of game_options.toml and translations. What
// was once taken stays while nothing is there: the drive may be away.
void take_described_game(const std::filesystem::path& described, const std::filesystem::path& folder);

// For other machines: where the discs lie on this one is for nobody else.
void write_shipped_description(const std::filesystem::path& description, const std::filesystem::path& out);

// Which disc the run uses: --disc, then the game description and the settings, then disc.cfg. Every candidate
// is inspected first.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct GameConfig;
struct Startup;

// The place of a disc among the listed ones by its file's name without extension; -1 when it isn't there.
i32 find_disc_index(const std::vector<std::filesystem::path>& discs, const std::filesystem::path& disc);

// Empty: any disc will do.
std::string expected_disc_serial(const GameConfig& game, const std::filesystem::path& disc);
std::string required_toc_fingerprint(const GameConfig& game, const std::filesystem::path& disc);

// The number of the mounted disc among the game's, from 1.
i32 disc_number(const Startup& startup);

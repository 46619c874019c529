// The player's mods: found at start-up, switched on before the game begins, at work in each frame.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

// Each answers false with a reason in `error`. `executable` is the name that the game's program has
// on the disc.
bool mod_runtime_init(const std::filesystem::path& mods, const std::string& game_id, u32 entry,
                      const std::string& executable, std::string& error);
bool mod_runtime_activate(const std::filesystem::path& disc, std::string& error);
bool mod_runtime_clear_for_netplay(std::string& error);

void mod_start_features(); // what they chose before must have been reset
void mod_frame_tick();
extern u64 mod_frame_count;
std::filesystem::path mod_derived_disc(); // the disc image that the active mods made; empty = none

// The player's mods: found at start-up, switched on before the game begins, at work in each frame.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

// Each answers false with a reason in `error`.
bool mod_runtime_init(const std::filesystem::path& mods, const std::string& game_id, u32 entry,
                      const std::filesystem::path& executable, std::string& error);
bool mod_runtime_activate(const std::filesystem::path& disc, std::string& error);
bool mod_runtime_clear_for_netplay(std::string& error);

void mod_start_features();
void mod_frame_tick();
std::filesystem::path mod_derived_disc(); // the disc image that the active mods made; empty = none
void mod_set_exe_entry_address(u32 physical);

// What the front end calls of subsystems that this program doesn't have yet: mods, translations, compiled
// overlays, save states and rewind. later_services.cpp holds the neutral answers.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"
#include "processor/later_services.h"

#include <filesystem>
#include <string>

struct GameConfig;

// Mods. Each operation answers false with a reason in `error`.
bool mod_runtime_init(const std::filesystem::path& mods, const std::string& game_id, u32 entry,
                      const std::filesystem::path& executable, std::string& error);
bool mod_runtime_activate(const std::filesystem::path& disc, std::string& error);
bool mod_runtime_clear_for_netplay(std::string& error);
void mod_start_features();
std::filesystem::path mod_derived_disc(); // the disc image that the active mods made; empty = none
void mod_set_exe_entry_address(u32 physical);
void hand_over_widescreen(const GameConfig& game); // its site lists, addresses and switches

// Translations.
void xlate_init(const std::filesystem::path& base, const std::string& language);
void xlate_set_language(const std::string& language);

// Compiled overlays.
void setup_overlay_autocompile(const GameConfig& game, u32 codegen_hash, const char* program);
void overlay_capture_frame_tick();
void overlay_autocompile_poll();
void overlay_shutdown();

// Save states, rewind and the determinism self-check.
void savestate_init_dirs(const std::filesystem::path& folder, u32 bios_sum, u32 entry, const char* bios_tag,
                         u32 bios_id);
extern std::string savestate_name_suffix;
int savestate_request_load(i32 slot); // 1 = queued
void rewind_configure(bool on, i32 depth, i32 interval_frames);
void rewind_init(u32 bios_sum, u32 entry);
void rewind_shutdown();
void selfcheck_init(CpuContext* ctx, u32 bios_sum, u32 entry);
void selfcheck_frame(int hold);
int selfcheck_mash_input(u16* buttons); // 1 = it plays by itself
void selfcheck_at_present();

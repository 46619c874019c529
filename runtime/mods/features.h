// For code of this program that mods switch on: what the player has chosen for it, and a few services.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

void register_built_in_features();
void register_game_hooks();

// Options are texts: the player's, else the default of the package; empty = there is none.
std::string mod_option_value(const char* package_id, const char* feature_id, const char* option_id);
bool mod_option_is_on(const char* package_id, const char* feature_id, const char* option_id);
// A whole number above 0, else `otherwise`.
u32 mod_option_number(const char* package_id, const char* feature_id, const char* option_id, u32 otherwise);
// A file that the player has given to the feature whose code is running; empty = none.
std::filesystem::path mod_resource_path(const char* resource_id);

// What it may ask of the console.
u32 mod_read_guest_word(u32 address);
i32 mod_widescreen_margin(); // columns that the game computes with on each side; 0 = as ever
i32 mod_display_width();

// Counters for whoever looks into a hook's work. The name is a constant.
struct ModCounter {
    const char* name;
    u64 value;
    u64 frame; // of its last change, as mod_frame_count
};
enum { MOD_COUNTERS = 128 };
void mod_counter_add(const char* name, u64 amount);
i32 mod_counters_read(ModCounter* out, i32 max, u64* overflow); // answers how many there are; overflow: of
                                                                // names that found no place

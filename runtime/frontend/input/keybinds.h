// Keyboard and mouse buttons as pads: keybinds.ini beside the program binds up to two keys to each input
// of each player.
#pragma once

#include "base/types.h"

constexpr int KEYBIND_PLAYERS = 5;

void keybinds_load(const char* program_path);

// `keys` is SDL_GetKeyboardState's table; players count from 1. Without keys or player nothing is pressed.
u16 keybinds_buttons(const bool* keys, int player); // active low
bool keybinds_dpad_held(const bool* keys, int player);
void keybinds_sticks(const bool* keys, int player, u8 sticks[4]); // only held directions change their byte

int keybinds_parse_key(const char* text); // a binding code; 0 = unbound

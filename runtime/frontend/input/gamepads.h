// The host's gamepads: each player keeps the own one, and a port that lost its gamepad takes the
// next free one.
#pragma once

#include "base/types.h"
#include "frontend/input/pad_map.h"

#include <span>

struct HostGamepad {
    SDL_Gamepad* handle;
    u32 id; // SDL's, of this plugging-in
    std::string guid;
    const PadMapTable* map;
};
std::span<const HostGamepad> host_gamepads(); // all that are plugged in, in SDL's order

const HostGamepad* gamepad_of_port(u32 port);
bool port_is_empty(u32 port); // for half a second after its gamepad went, so that the game notices
const HostGamepad* first_player_gamepad();   // the one that works menus and hotkeys
const HostGamepad* free_gamepad(u32 number); // the number-th that no port holds

void pad_open_gamepads(); // at the start, and whenever one comes or goes
void host_pads_close();
void pad_drive_rumble(); // once a frame: what the game asks of its pads

// Which host device plays on each of the two controller ports, and as what kind of pad.
#pragma once

#include "base/types.h"

#include <string>

struct Startup;

enum PadKind : i32 { PAD_KIND_NONE, PAD_KIND_KEYBOARD, PAD_KIND_GAMEPAD };

struct PadSlot {
    PadKind kind = PAD_KIND_NONE;
    std::string wanted_guid; // SDL's name of the player's gamepad; empty = any
    i32 mode = 1;            // PadMode
    i32 deadzone = -1;       // of the sticks; below 0 = input_deadzone
};
extern PadSlot pad_slots[2];
extern i32 pad_player_count; // ports that are read each frame

i32 pad_effective_mode(u32 port); // a keyboard is always a digital pad
i32 pad_deadzone(u32 port);

void configure_pads(const Startup& startup);
void connect_pads(bool netplay); // after the controller ports' reset

bool dev_input_enabled(); // PSX_DEV_INPUT: every device plays on port 1

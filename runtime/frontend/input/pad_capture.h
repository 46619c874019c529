// Once a frame: what the player presses becomes what the game reads at the controller ports.
#pragma once

#include "base/types.h"

void pad_capture_frame();
void pad_apply_digital_input(u16 buttons); // port 1 alone, from a ready button word

// The button word of what the player of that port presses, whatever the game sees of it.
u16 pad_player_buttons(u32 port);

// After a menu: the game must not see the press that closed it.
void input_guard_start();
bool input_release_guard(); // the game sees nothing pressed

// A mod may decide for a port whether the pad is analog: it answers 1 (analog) or 2 (digital).
struct PadPolicyRequest {
    u32 size = sizeof(PadPolicyRequest), player, port;
    u32 mode, default_mode;               // without a policy
    u32 stick_moved = 0, dpad_active = 0; // by the port's player
    u32 buttons = 0xFFFF, sticks[4] = {}; // LX, LY, RX, RY
};
struct PadPolicy {
    i32 (*callback)(const PadPolicyRequest& request);
};
extern PadPolicy pad_policy[2];

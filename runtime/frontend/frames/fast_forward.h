// The player's fast forward, held or locked: the game runs several times as fast and only some
// frames are shown.
#pragma once

#include "base/types.h"

extern bool fast_forward_on; // locked
bool fast_forward_held();    // by key or gamepad

i32 fast_forward_speed(); // PSX_FAST_FORWARD_SPEED; -1 = as fast as it goes
void show_fast_forward(); // says how the lock stands now

enum FastForward { FAST_FORWARD_OFF, FAST_FORWARD_SHOW, FAST_FORWARD_SKIP };
FastForward fast_forward_step(); // once a frame

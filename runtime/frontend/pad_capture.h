// Once a frame: what the player presses becomes what the game reads at the controller ports.
#pragma once

#include "base/types.h"

void pad_capture_frame();
void pad_apply_digital_input(u16 buttons); // port 1 alone, from a ready button word

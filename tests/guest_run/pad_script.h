// Scripted input: lines "FRAME PORT BUTTON...", which say what is held on a port (1 or 2) from that frame on.
//   120 1 cross right
//   125 1
// or what is plugged in: an analog pad with its sticks (LX LY RX RY, 128 in the middle), a light gun with its
// aim as the console counts it, or nothing.
//   200 1 analog 128 0 255 128
//   200 2 gun 281 136
//   300 2 unplugged
#pragma once

#include "base/types.h"

void pad_script_load(const char* path); // ends the program when a line can't be understood
void pad_script_frame(u64 frame);

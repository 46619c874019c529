// Scripted input: lines "FRAME PORT BUTTON...", which say what is held on a port (1 or 2) from that frame on.
//   120 1 cross right
//   125 1
#pragma once

#include "base/types.h"

void pad_script_load(const char* path); // ends the program when a line can't be understood
void pad_script_frame(u64 frame);

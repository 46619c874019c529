// The last minutes of play, to go back to.
#pragma once

#include "base/types.h"

void rewind_configure(bool on, i32 depth, i32 interval_frames);
void rewind_init(u32 bios_sum, u32 entry);
void rewind_shutdown();

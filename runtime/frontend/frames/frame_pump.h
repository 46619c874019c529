// The host's share of one guest frame: events, input, sound, pace and picture, in that order.
#pragma once

#include "base/types.h"

extern bool low_latency_input; // reads the devices again after the frame's wait

void frame_pump(); // once per guest VBlank, from inside the guest's interrupt poll

// Releases everything and ends with status 0; `origin` is what the report names, null when that is known.
[[noreturn]] void end_program(const char* origin);

// The host's share of one guest frame: events, input, sound, pace and picture, in that order.
#pragma once

#include "base/types.h"

extern bool low_latency_input; // reads the devices again after the frame's wait

void frame_pump(); // once per guest VBlank, from inside the guest's interrupt poll

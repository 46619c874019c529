// The host's milliseconds, for what the player sees and holds: messages, key repeats, chords.
#pragma once

#include "base/types.h"

extern u32 (*host_ticks)(); // since an unknown start; wraps. Tests put their own clock here.

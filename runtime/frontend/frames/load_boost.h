// While the game loads from its disc, frames may run faster than the console's, as a mod asks. On the
// way from power-on to the game there is nothing to wait for either, unless the player wants to see
// the start-up picture.
#pragma once

#include "base/trace_ring.h"

struct LoadBoostRecord { // one for each change of what is said here
    u32 frame, ms;
    u16 busy_frames;
    bool reading, busy, boosted;
};
extern TraceRing<LoadBoostRecord, 512> load_boost_log;
extern u64 load_boost_frames; // how many were hurried

bool load_boost_step(); // once a frame: whether this one is hurried

// Runs the game past its movies: tells it that the movie has ended, or holds Start where it listens to that.
#pragma once

#include "base/types.h"

struct MovieSkip {
    bool on = false;
    u32 total_table = 0; // guest address of 16-bit picture counts, one a movie; 0 = hold Start instead
    u32 movie_id = 0;    // guest address of the running movie's number
    u16 end_total = 3;   // the count at which a movie ends
    bool without_cd_audio = false; // movies that have no sound from the disc count too,
    i32 silent_hold = 4;           // and last for so many frames after their last picture
};
extern MovieSkip movie_skip;
// The same for tools; each output may be null.
void host_get_fmv_skip_config(i32* on, i32* total_table, i32* movie_id, i32* silent_hold);

bool movie_skip_step(); // once a frame: whether this one belongs to a movie and was hurried on

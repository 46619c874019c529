// When each of the latest frames took its input, was due, and was swapped onto the screen; with summaries of
// it as JSON texts, which stay valid at any buffer size from 128 on.
#pragma once

#include "base/types.h"

enum FrameMoment { FRAME_INPUT, FRAME_PACED, FRAME_SWAP_BEGIN, FRAME_SWAP_END, FRAME_MOMENTS };

void frame_stats_begin();                  // a new frame, whose input is taken now
void frame_stats_pause();                  // the time until the next frame is no frame's
void frame_stats_mark(FrameMoment moment); // of the current frame: now

// Times between moments over the latest `window` frames (0 or less = 240). Both return the text's length.
int frame_stats_summary_json(char* buffer, int size, int window);
// The latest `count` frames one by one (0 or less = 120), in microseconds since the first of them.
int frame_stats_recent_json(char* buffer, int size, int count);

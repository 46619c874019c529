// What was shown in each of the latest frames, for the diagnostics.
#pragma once

#include "base/trace_ring.h"
#include "base/types.h"

enum PresentedPicture : u8 { PRESENTED_BLACK, PRESENTED_2D, PRESENTED_WIDE, PRESENTED_GAME };

struct PresentRecord {
    u32 frame;
    u16 width, height;
    u16 margin; // columns on each side
    PresentedPicture picture;
    u8 aspect_differs, wide;
    i32 frames_since_change; // of the two before this
    u16 activity, offscreen; // of the frame, as in widescreen/status.h
};
extern TraceRing<PresentRecord, 4096> present_trace;
void present_trace_record(PresentedPicture picture, i32 width, i32 height);

#include "frontend/window/present_trace.h"

#include "base/host_services.h"
#include "gpu/widescreen.h"
#include "widescreen/status.h"

#include <algorithm>

TraceRing<PresentRecord, 4096> present_trace;

static u16 at_most_16_bits(i32 count) { return (u16)std::clamp(count, 0, 0xFFFF); }

void present_trace_record(PresentedPicture picture, i32 width, i32 height) {
    static u64 changed;
    WidescreenStatus status;
    widescreen_query_status(&status);
    const u8 aspect_differs = status.aspect_differs != 0, wide = status.mode == 2 && !status.screen_2d;
    const PresentRecord& last = present_trace.newest();
    if (last.aspect_differs != aspect_differs || last.wide != wide) changed = status.frame;
    present_trace.next() = {(u32)status.frame,
                            (u16)width,
                            (u16)height,
                            at_most_16_bits(widescreen_margin()),
                            picture,
                            aspect_differs,
                            wide,
                            (i32)std::min<u64>(status.frame - changed, 0x7FFFFFFF),
                            at_most_16_bits(status.previous_activity),
                            at_most_16_bits(status.previous_offscreen_count)};
}

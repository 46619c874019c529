#include "frontend/window/present_trace.h"

#include "base/host_services.h"
#include "gpu/widescreen.h"

#include <algorithm>

TraceRing<PresentRecord, 4096> present_trace;

void present_trace_record(PresentedPicture picture, i32 width, i32 height) {
    static u64 changed;
    const u8 aspect_differs = widescreen_ratio_num != widescreen_ratio_den, wide = widescreen_active() != 0;
    const PresentRecord& last = present_trace.newest();
    if (last.aspect_differs != aspect_differs || last.wide != wide) changed = frame_number;
    present_trace.next() = {(u32)frame_number,
                            (u16)width,
                            (u16)height,
                            (u16)std::max(widescreen_margin(), 0),
                            picture,
                            aspect_differs,
                            wide,
                            (i32)std::min<u64>(frame_number - changed, 0x7FFFFFFF)};
}

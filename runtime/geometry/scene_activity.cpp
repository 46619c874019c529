/*
 * Sums the reported units for each frame and starts a new count at the first report of another
 * frame, noting which frames were active or busy.
 */
#include "geometry/scene_activity.h"
#include "base/host_services.h"

SceneActivity scene_activity;

static void begin_frame(SceneActivity& a, u32 frame) {
    // If frame 10 follows frame 9, the units of 9 are kept; after a gap the frame before had no
    // reports, so 0 is right.
    a.previous_units = frame - a.frame == 1 ? a.units : 0;
    a.frame = frame;
    a.units = 0;
}

void widescreen_note_3d_activity(u32 units) {
    SceneActivity& a = scene_activity;
    const u32 frame = (u32)frame_number;
    if (frame != a.frame) begin_frame(a, frame);
    a.units += units;
    a.total += units;
    if (a.units > 2) a.active_frame = frame;
    if (a.units < BUSY_SCENE || a.busy_frame == frame) return;
    // Looks at the previous busy frame, so it must come before that is overwritten.
    if (frame - a.busy_frame == 1) a.busy_run_end = frame;
    a.busy_frame = frame;
}

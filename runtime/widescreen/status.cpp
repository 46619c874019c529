/*
 * Gathers the widescreen state that lies in globals, in the GPU's scene markers and in the HUD,
 * cone and angle statistics into one struct for the caller. Everything is read at the time of the
 * call. Counts that are still growing in the running frame go through count_before first, so that
 * a report shows a complete frame.
 */
#include "widescreen/status.h"

#include "base/host_services.h"
#include "geometry/scene_activity.h"
#include "gpu/gpu_state.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"

// Of the frame before the running one, where only the latest frame with any was counted and the one before
// it.
static i32 count_before(u32 counted_frame, u32 count, u32 previous) {
    // Unsigned, so the age stays right when the frame number passes 32 bits. In frame 10, a count
    // made in frame 10 yields the previous one, one made in frame 9 yields itself, and one from
    // frame 8 yields 0.
    const u32 age = (u32)frame_number - counted_frame;
    return (i32)(age == 0 ? previous : age == 1 ? count : 0);
}

void widescreen_query_status(WidescreenStatus* out) {
    if (!out) return;
    const SceneMarkers& scene = gpu_bookkeeping.scene;
    WidescreenMargins margins;
    gpu_widescreen_margins(&margins);
    // Numerator and denominator being equal means nothing to squash.
    const i32 aspect_differs = widescreen_ratio_num != widescreen_ratio_den,
              screen_2d = widescreen_is_2d_screen();
    *out = {
        .aspect_differs = aspect_differs,
        .squashes = aspect_differs && !screen_2d,
        .scene_3d = widescreen_scene_is_3d(),
        .screen_2d = screen_2d,
        .margin = psx_ws_negsub_margin(),
        .bias = psx_ws_bias(),
        .ratio_den = widescreen_ratio_den,
        .ratio_num = widescreen_ratio_num,
        .mode = widescreen_mode,
        .extra_width = widescreen_extra_width(),
        .margin_left = margins.left,
        .margin_right = margins.right,
        .frame = frame_number,
        .sprite_tag_frame = scene.sprite_tag_frame,
        .shaded_polygon_frame = scene.shaded_polygon_frame,
        .previous_activity =
            count_before(scene_activity.frame, scene_activity.units, scene_activity.previous_units),
        .busy_run_end = scene_activity.busy_run_end,
        .previous_offscreen_count = count_before(scene.offscreen_count_frame, (u32)scene.offscreen_count,
                                                 (u32)scene.previous_offscreen_count),
        .offscreen_frame = scene.offscreen_frame,
        .hud = widescreen_hud_status(),
        .cone = aspect_cone_stats,
        .angles = widen_angle_stats,
    };
}

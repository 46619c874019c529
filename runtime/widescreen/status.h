// How wide the picture is just now, and by which signs that was decided: for traces and reports.
#pragma once

#include "gpu/hud_analysis.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/site_values.h"

struct WidescreenStatus {
    i32 aspect_differs; // mode 1 has a ratio to squash by
    i32 squashes;       // and does so
    i32 scene_3d, screen_2d;
    i32 margin, bias; // columns that the game computes with
    i32 ratio_den, ratio_num;
    i32 mode;
    i32 extra_width; // of the picture
    i32 margin_left, margin_right;
    u64 frame;
    u32 sprite_tag_frame, shaded_polygon_frame;
    i32 previous_activity; // of the frame before, in units of geometry/scene_activity.h
    u32 busy_run_end;
    i32 previous_offscreen_count; // primitives beyond the screen's sides
    u32 offscreen_frame;
    HudStatus hud;
    AspectConeStats cone;
    WidenAngleStats angles;
};
void widescreen_query_status(WidescreenStatus* out); // null: nothing

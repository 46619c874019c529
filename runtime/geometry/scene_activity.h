// How much of the running frame is a 3D scene, judged by the vertices that the game has projected: a menu
// needs none, a race hundreds. Widescreen play asks.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum { BUSY_SCENE = 48 }; // units; every 3D scene has more

typedef struct SceneActivity {
    u32 frame, units;   // the frame counted last
    u32 previous_units; // of the frame just before; 0 when that had none
    u32 active_frame;   // the last one with more than 2 units
    u32 busy_frame;     // the last one with BUSY_SCENE
    u32 busy_run_end;   // the last one whose predecessor was busy too
    u32 total;          // units since the start, wraps around
} SceneActivity;
extern SceneActivity scene_activity;

void widescreen_note_3d_activity(u32 units);

C_LINKAGE_END

// What changes the projection of 3D scenes from outside: the display's aspect, hooks, and how the winding of
// widened triangles is judged.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Projected x times den / num: 4 and 3 for a 16:9 display, 1 and 1 for 4:3.
extern u32 gte_aspect_num, gte_aspect_den;
void gte_aspect_set(i32 width, i32 height);

// What the GPU knows of the picture; null = the plain one of the console.
extern i32 (*gte_screen_is_2d)(void);       // nothing is widened on it
extern i32 (*gte_picture_is_widened)(void); // and by precise geometry

// Runs before each RTPS and RTPT; nonzero = rotation and translation get their old values back afterwards.
extern int (*gte_projection_hook)(CpuContext* ctx, u32 command);
void projection_hooks_reset(void);

// Vertices from a depth on are moved apart by 3 width / 4 height.
void gte_depth_aspect_set(int enabled, i32 width, i32 height);
void gte_depth_aspect_threshold_set(i32 depth);
i32 gte_depth_aspect_threshold(void);
void gte_depth_aspect_stats(i32* nearest, i32* farthest, u32* considered, u32* scaled); // and starts anew

// Calls whose functions project without the display's aspect, as the sky's dome must be to cover the picture.
void gte_rtp_exclusions_set(const u32* addresses, i32 count);

// Counts vertices from a depth on. All of them share the key 0.
void gte_far_tracker_set(int enabled, i32 threshold);
i32 gte_far_tracker_read(i32* keys, i32* counts, i32* depths, i32 capacity); // returns the entries written

// Triangles that reach beyond the 11-bit screen range are drawn from their precise positions.
extern i32 widescreen_wide_geometry;
void widescreen_set_wide_geometry(int on);

// The winding (-1, 0, 1) that the precise positions gave the latest NCLIP or the one before it. 0 = unknown,
// or its MAC0 was another.
int gte_nclip_last_precise(i32 mac0, i32* sign);
int gte_nclip_previous_precise(i32 mac0, i32* sign);
void gte_nclip_forget(void);
extern u32 gte_nclip_contradictions; // precise winding against the sign of MAC0
extern u32 gte_nclip_unjudged;       // widened, but without precise positions

C_LINKAGE_END

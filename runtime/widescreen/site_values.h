// What the game gets at the instructions of sites.h in place of its own value or condition. The margin is how
// many columns the picture is wider on each side; without one each answers what the game computes.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

i32 psx_ws_negsub_margin(void); // the margin itself; 0 = none
i32 psx_ws_bias(void);          // and what the game's description adds for things that begin to act

// x against the left edge, 0, and the right one, `b` or `bound`.
i32 psx_ws_bgez(i32 x);
i32 psx_ws_bltz(i32 x);
i32 psx_ws_bltz_hi(i32 x); // x in 16.16
i32 psx_ws_slti(i32 a, i32 b);
i32 psx_ws_slti_lower(i32 a, i32 b);
i32 psx_ws_range(i32 x, i32 bound);
i32 psx_ws_vxrange(i32 x, i32 bound);

// Edges and sizes that the game keeps as constants or in memory.
i32 psx_ws_clip_edge_value(i32 value, i32 width);
i32 psx_ws_widen_signed(i32 x);
i32 psx_ws_widen_signed_hi(i32 x); // from 16 bits to 16.16
i32 psx_ws_scale_x(i32 x);
i32 psx_ws_depth_bound(i32 bound);
i32 psx_ws_plane_nx_scale(i32 value);
i32 psx_ws_xclip_load(i32 value);
i32 psx_ws_side_bound(i32 bound);
i32 psx_ws_rescale_x(i32 x); // about the middle of the display

// Half the angle that the game sees, in 4096ths of a turn.
i32 psx_ws_widen_angle(i32 angle);
i32 widen_fov_angle(i32 angle, i32 margin);

// An element of the user interface; the second one also writes it into the log of such events.
i32 widescreen_shift_anchor(i32 x, i32 toward_right, i32 distance);
i32 psx_ws_anchor_shift(i32 x, i32 toward_right, i32 distance);

// Conditions.
i32 psx_ws_select_condition(i32 value, i32 forced);
i32 psx_ws_mask_condition(i32 condition, i32 mask);
i32 psx_ws_branch_condition(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_masked_reject(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_keep_site(u32 pc, u32 word, i32 condition, i32* result); // 0: it is none

// A triangle's winding: MAC0 itself, or the sign that the exact corners give. One that has a corner beyond
// what the coprocessor can tell may face the viewer whatever MAC0 says.
i32 psx_ws_exact_winding(i32 mac0);
i32 psx_ws_winding_is_unknown(const CpuContext* ctx);

// At the entry of a function that is about to fill a sprite's packet: notes the column on which it stands.
i32 psx_ws_sprite_tag(CpuContext* ctx);

typedef struct WidenAngleStats {
    u64 calls, unchanged;
    u32 largest_given, largest_returned;
} WidenAngleStats;
extern WidenAngleStats widen_angle_stats;

C_LINKAGE_END

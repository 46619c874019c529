// What the game itself computes for a picture of 4:3: its clipping, its culling and how far it looks. At
// registered instructions of its code other values take the place of its own.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Draw distance: registers clamped before an instruction runs, sorted by physical address.
typedef struct DrawDistanceSite {
    u32 address, word, reg;
    i32 maximum;
} DrawDistanceSite;
extern DrawDistanceSite draw_distance_sites[256];
extern u32 draw_distance_site_count;
extern i32 draw_distance_enabled;

extern i32 widescreen_clip_edge_width;
extern i32 widescreen_auto_sites_enabled, widescreen_auto_anchor_enabled;
extern u16 widescreen_auto_values_a[8], widescreen_auto_values_b[8];
extern u32 widescreen_auto_count_a, widescreen_auto_count_b;

// Is the instruction at `pc` (holding `word`) registered? `index` is its place in the list.
typedef i32 WidescreenFinder(u32 pc, u32* index);
WidescreenFinder widescreen_find_bias_site, widescreen_find_bias_lower_site, widescreen_find_slti_site,
    widescreen_find_slti_lower_site, widescreen_find_range_site, widescreen_find_negsub_site,
    widescreen_find_vxrange_site, widescreen_find_depth_site, widescreen_find_plane_nx_site,
    widescreen_find_xclip_load_site, widescreen_find_bltz_site, widescreen_find_bgez_site,
    widescreen_find_branch_keep_site, widescreen_find_clip_edge_site;
i32 widescreen_angle_site(u32 pc, u32 word, i32* angle);
i32 widescreen_signed_edge_site(u32 pc, u32 word);
i32 widescreen_rescale_store_site(u32 pc);
i32 widescreen_aspect_cone_site(CpuContext* ctx, u32 pc, u32 word, i32 condition, i32* result);
i32 widescreen_match_store_site(const u32* words, u32 count, u32 index);
extern i32 widescreen_sites_active; // 0: every finder answers no

// The value or condition at a site. Without a margin each answers what the game computes.
i32 psx_ws_bgez(i32 x);
i32 psx_ws_bltz(i32 x);
i32 psx_ws_slti(i32 a, i32 b);
i32 psx_ws_slti_lower(i32 a, i32 b);
i32 psx_ws_range(i32 x, i32 bound);
i32 psx_ws_vxrange(i32 x, i32 bound);
i32 psx_ws_negsub_margin(void);
i32 psx_ws_bias(void);
i32 psx_ws_widen_angle(i32 angle);
i32 psx_ws_widen_signed(i32 x);
i32 psx_ws_scale_x(i32 x);
i32 psx_ws_depth_bound(i32 bound);
i32 psx_ws_plane_nx_scale(i32 value);
i32 psx_ws_xclip_load(i32 value);
i32 psx_ws_rescale_x(i32 x);
i32 psx_ws_anchor_shift(i32 x, i32 toward_right, i32 distance);
i32 psx_ws_select_condition(i32 value, i32 forced);
i32 psx_ws_mask_condition(i32 condition, i32 mask);
i32 psx_ws_branch_condition(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_masked_reject(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_keep_site(u32 pc, u32 word, i32 condition, i32* result);
i32 psx_ws_aspect_cone(u32 pc, i32 reject, u32 object, i32 x, i32 y, i32 z);
i32 psx_ws_sprite_tag(CpuContext* ctx);

typedef struct AnchorLogEntry {
    u32 frame, pc;
    i32 value_in, value_out;
    u32 kind;
    i32 parameter;
    u32 r23, r20, r16, width, object_byte;
} AnchorLogEntry;
void widescreen_log_anchor(const AnchorLogEntry* entry);

C_LINKAGE_END

#include "widescreen/sites.h"

DrawDistanceSite draw_distance_sites[256];
u32 draw_distance_site_count;
i32 draw_distance_enabled;

i32 widescreen_clip_edge_width = 320;
i32 widescreen_auto_sites_enabled, widescreen_auto_anchor_enabled;
u16 widescreen_auto_values_a[8] = {320, 321}, widescreen_auto_values_b[8] = {224, 241};
u32 widescreen_auto_count_a = 2, widescreen_auto_count_b = 2;

i32 widescreen_sites_active;
i32 widescreen_find_bias_site(u32, u32*) { return 0; }
i32 widescreen_find_bias_lower_site(u32, u32*) { return 0; }
i32 widescreen_find_slti_site(u32, u32*) { return 0; }
i32 widescreen_find_slti_lower_site(u32, u32*) { return 0; }
i32 widescreen_find_range_site(u32, u32*) { return 0; }
i32 widescreen_find_negsub_site(u32, u32*) { return 0; }
i32 widescreen_find_vxrange_site(u32, u32*) { return 0; }
i32 widescreen_find_depth_site(u32, u32*) { return 0; }
i32 widescreen_find_plane_nx_site(u32, u32*) { return 0; }
i32 widescreen_find_xclip_load_site(u32, u32*) { return 0; }
i32 widescreen_find_bltz_site(u32, u32*) { return 0; }
i32 widescreen_find_bgez_site(u32, u32*) { return 0; }
i32 widescreen_find_branch_keep_site(u32, u32*) { return 0; }
i32 widescreen_find_clip_edge_site(u32, u32*) { return 0; }
i32 widescreen_angle_site(u32, u32, i32*) { return 0; }
i32 widescreen_signed_edge_site(u32, u32) { return 0; }
i32 widescreen_rescale_store_site(u32) { return 0; }
i32 widescreen_aspect_cone_site(CpuContext*, u32, u32, i32, i32*) { return 0; }
i32 widescreen_match_store_site(const u32*, u32, u32) { return 0; }

i32 psx_ws_bgez(i32 x) { return x >= 0; }
i32 psx_ws_bltz(i32 x) { return x < 0; }
i32 psx_ws_slti(i32 a, i32 b) { return a < b; }
i32 psx_ws_slti_lower(i32 a, i32 b) { return a < (i16)b; }
i32 psx_ws_range(i32 x, i32 bound) { return (u32)x < (u32)bound; }
i32 psx_ws_vxrange(i32 x, i32 bound) { return (u32)x < (u32)bound; }
i32 psx_ws_negsub_margin() { return 0; }
i32 psx_ws_bias() { return 0; }
i32 psx_ws_widen_angle(i32 angle) { return angle; }
i32 psx_ws_widen_signed(i32 x) { return x; }
i32 psx_ws_scale_x(i32 x) { return x; }
i32 psx_ws_depth_bound(i32 bound) { return bound; }
i32 psx_ws_plane_nx_scale(i32 value) { return value; }
i32 psx_ws_xclip_load(i32 value) { return value; }
i32 psx_ws_rescale_x(i32 x) { return x; }
i32 psx_ws_anchor_shift(i32 x, i32, i32) { return x; }
i32 psx_ws_select_condition(i32 value, i32) { return value; }
i32 psx_ws_mask_condition(i32 condition, i32) { return condition != 0; }
i32 psx_ws_branch_condition(u32, u32, i32, i32 condition) { return condition; }
i32 psx_ws_masked_reject(u32, u32, i32, i32 condition) { return condition; }
i32 psx_ws_keep_site(u32, u32, i32, i32*) { return 0; }
i32 psx_ws_aspect_cone(u32, i32 reject, u32, i32, i32, i32) { return reject; }
i32 psx_ws_sprite_tag(CpuContext*) { return 0; }
void widescreen_log_anchor(const AnchorLogEntry*) {}

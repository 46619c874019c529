#include "frontend/start/widescreen_setup.h"

#include "config/game_config.h"
#include "geometry/perspective.h"
#include "gpu/display_aspect.h"
#include "gpu/hud_analysis.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/draw_distance.h"
#include "widescreen/sites.h"

static void hand_over_scene(const GameConfig& game) {
    widescreen_set_force_3d(game.full_2d);
    widescreen_set_activity_detect(game.gte_game_mode);
    widescreen_set_gameplay_state(game.gameplay_state_addr, game.gameplay_state_values.data(),
                                  (int)game.gameplay_state_values.size());
    widescreen_set_3d_callback(nullptr);
    widescreen_set_screen_latch_callback(nullptr);
    widescreen_set_force_2d_callback(nullptr);
    widescreen_set_wide_geometry(game.precise_nclip);
}

// What of the picture is moved, stretched or left alone.
static void hand_over_placement(const GameConfig& game) {
    configured_sprite_anchor_addr = game.sprite_anchor_addr;
    configured_hud_sprt_squash = game.hud_sprt_squash;
    widescreen_set_hud_squash(game.auto_ui_squash);
    widescreen_set_band_mode(game.auto_ui_anchor);
    widescreen_corner_hud = game.nw_hud_corners;
    widescreen_blank_refresh = game.clear_reveal;
    widescreen_compose_centre = !game.nw_full_mirror;
    gpu_set_hud_source_range(game.nw_left_hud_packet_lo, game.nw_left_hud_packet_hi);
    gpu_set_nw_first_packets(game.nw_backdrop && game.nw_phase_backdrop);
    gpu_set_nw_skip_textured(game.nw_textured_edges, game.nw_textured_edge_scale);
}

static void hand_over_sites(const GameConfig& game) {
    set_widescreen_bias_slti_range_sites(game.bias_sites, game.slti_sites, game.range_sites);
    set_widescreen_sites(game.slti_lower_sites);
    set_widescreen_bias_lower_sites(game.bias_lower_sites);
    set_widescreen_negsub_sites(game.negsub_sites);
    set_widescreen_vxrange_sites(game.vxrange_sites);
    set_widescreen_depth_sites(game.depth_sites);
    set_widescreen_plane_nx_sites(game.plane_nx_sites);
    set_widescreen_xclip_load_sites(game.xclip_load_sites);
    set_widescreen_branch_sites(game.bltz_sites, game.bgez_sites, game.branch_keep_sites);
    const i32 width = game.screen_w_imms.empty() ? 0 : (i32)game.screen_w_imms.front();
    set_widescreen_clip_edge_x_load_sites(game.clip_edge_x_load_sites,
                                          game.clip_edge_width ? game.clip_edge_width : width);
    set_widescreen_rescale_store_sites(game.backdrop_x_sites);
    set_widescreen_screen_x_sites(game.screen_x_sites);
    set_widescreen_a1_sites(game.a1_sites);
    set_widescreen_nclip_sites(game.nclip_keep_sites, game.nclip_exact_sites);
    set_widescreen_sprite_functions(game.sprite_tag_funcs);
    set_widescreen_bg2d_sites(game.bg2d);
    set_widescreen_masked_reject_sites(game.masked_reject);
    set_widescreen_keep_sites(game.cull_keep);
    set_widescreen_angle_sites(game.cull_angle);
    set_widescreen_signed_edge_sites(game.signed_x_bounds);
    set_widescreen_aspect_cone_sites(game.aspect_cone_sites, game.aspect_cone);
    gte_rtp_exclusions_set(game.dome_call_sites.data(), (i32)game.dome_call_sites.size());
}

void hand_over_widescreen(const GameConfig& game) {
    hand_over_scene(game);
    hand_over_placement(game);
    hand_over_sites(game);
    widescreen_set_margin_extra(game.guard_pixels);
    widescreen_set_bias_extra(game.activation_guard_pixels);
    if (!game.screen_w_imms.empty() || !game.screen_h_imms.empty())
        set_widescreen_clip_compare_lists(game.screen_w_imms, game.screen_h_imms);
    set_widescreen_auto_detect(game.auto_screen_x, game.auto_backdrop);
    set_widescreen_anchor_shift_mode(game.auto_backdrop);
    set_draw_distance_clamp_sites(game.draw_distance_clamps);
    set_draw_distance_clamp_enabled(0);
}

void choose_split_view(const GameConfig& game, bool online) {
    const std::string& aspect = game.local_viewport_aspect;
    const bool wide = online && game.local_viewport == "vertical_split" && !aspect.empty();
    if (wide) host_select_display_aspect(aspect == "21:9" ? 21 : 16, 9);
    if (wide && aspect == "adaptive") host_select_adaptive_aspect(21, 9);
    widescreen_set_native_wide(wide, 0);
}

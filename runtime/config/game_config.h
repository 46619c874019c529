// game.toml: who the game is, where its files lie, and which guest addresses code generation, widescreen and
// the runtime need to know. Site lists keep file order and addresses keep their segment bits.
#pragma once

#include "base/types.h"
#include "board/game_sites.h"
#include "config/runtime_config.h"

#include <filesystem>
#include <string>
#include <vector>

// One instruction word that code generation replaces.
struct RecompilerPatch {
    std::string id;
    u32 address;
    u32 expected;
    u32 replacement;
    std::string note;
};

struct GameConfig : UnusedGameKeys {
    std::filesystem::path config_path;
    std::filesystem::path project_root; // base of every relative path in the file

    std::string name;
    std::string id;
    std::string region;
    i32 players = 1;
    std::filesystem::path exe_path;
    u32 load_address = 0;
    u32 entry_pc = 0;
    u32 text_size = 0;
    std::vector<std::filesystem::path> discs;
    std::vector<std::string> disc_serials;
    bool has_disc_crc = false;
    u32 disc_crc = 0;

    bool require_cue = false;
    i32 required_tracks = 0;
    bool has_required_leadout_lba = false;
    u32 required_leadout_lba = 0;
    std::string required_disc_fp;
    std::vector<std::string> required_disc_fps; // one per disc
    std::string local_viewport;
    std::string local_viewport_aspect;
    u32 local_viewport_state_addr = 0;
    std::vector<u32> local_viewport_state_values;

    std::filesystem::path seeds;
    bool strict = true;
    std::string discovery = "whole-image"; // or "reachable"
    std::vector<RecompilerPatch> patches;

    RuntimeConfig runtime;

    std::vector<u32> sprite_tag_funcs;
    u32 sprite_anchor_addr = 0;
    bool hud_sprt_squash = false;
    bool auto_ui_squash = false;
    u8 auto_ui_anchor = 0; // 0 edges, 1 in place

    std::vector<u32> mod_function_entry_funcs;
    std::vector<u32> mod_instruction_sites;

    // Instructions that cull, clip or bound against the edges of the 4:3 screen, one list a kind.
    std::vector<u32> bias_sites;
    std::vector<u32> bias_lower_sites;
    std::vector<u32> range_sites;
    std::vector<u32> a1_sites;
    std::vector<u32> screen_x_sites;
    std::vector<u32> slti_sites;
    std::vector<u32> slti_lower_sites;
    std::vector<u32> bltz_sites;
    std::vector<u32> negsub_sites;
    std::vector<u32> vxrange_sites;
    std::vector<u32> depth_sites;
    std::vector<u32> plane_nx_sites;
    std::vector<u32> xclip_load_sites;
    std::vector<u32> nclip_keep_sites;
    std::vector<u32> nclip_exact_sites;
    std::vector<u32> branch_keep_sites;
    std::vector<CullKeepDecl> cull_keep;
    std::vector<CullAngleDecl> cull_angle;
    std::vector<AspectConeSiteDecl> aspect_cone_sites;
    AspectConeDecl aspect_cone = {};
    i32 guard_pixels = 0;
    i32 activation_guard_pixels = 0;
    std::vector<u32> screen_w_imms = {320, 321};
    std::vector<u32> screen_h_imms = {224, 241};
    std::vector<u32> backdrop_x_sites;
    std::vector<u32> dome_call_sites;
    bool auto_screen_x = false;
    bool auto_backdrop = false;
    bool full_2d = false;
    bool gte_game_mode = false;
    bool precise_nclip = false;
    u32 gameplay_state_addr = 0;
    std::vector<u32> gameplay_state_values;
    bool native_wide = true;
    bool nw_hud_corners = false;
    u32 nw_left_hud_packet_lo = 0;
    u32 nw_left_hud_packet_hi = 0;
    bool nw_backdrop = false;
    bool clear_reveal = false;
    bool nw_phase_backdrop = false;
    bool nw_textured_edges = false;
    i32 nw_textured_edge_scale = 0; // percent, 0 = none
    bool nw_full_mirror = false;
    std::vector<SignedXBoundDecl> signed_x_bounds;
    bool offer_vulkan = false;
    Bg2dDecl bg2d;
    std::vector<u32> bgez_sites;
    std::vector<u32> clip_edge_x_load_sites;
    i32 clip_edge_width = 0; // 0 = the first of screen_w_imms, or 320
    std::vector<MaskedRejectDecl> masked_reject;

    std::vector<DrawDistanceClampSite> draw_distance_clamps;
};

// All or nothing: throws the message of the first broken rule.
GameConfig load_game_config(const std::filesystem::path& path);

// One number over everything that generated code depends on; compiled overlays carry it in
// their folder's name.
u32 codegen_config_hash(const GameConfig& config);

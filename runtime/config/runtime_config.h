// The game's own choices for the run: [localization], [runtime], [quillet_timing], [video], [audio] and
// [controller] of game.toml. A has_ flag tells a given value from its default.
#pragma once

#include "config/unused_keys.h"

#include <filesystem>
#include <string>
#include <vector>

// Once `arm_lba` is read, the sectors `lbas` may be delivered ahead of the drive's pace.
struct WarmCdRoute {
    u32 arm_lba;
    std::vector<u32> lbas; // 1..64
    u32 instant_max_per_frame = 32;
};

enum PadMode : i32 { PAD_ANALOG = 1, PAD_DIGITAL = 2 };
enum RendererChoice : i32 { RENDERER_SOFTWARE, RENDERER_OPENGL, RENDERER_VULKAN };
enum InternalResolution : i32 {
    RESOLUTION_DISPLAY = -1,
    RESOLUTION_NOT_GIVEN,
    RESOLUTION_NATIVE
}; // else lines

// What the game program does by itself with a setting that the launcher offers, too (player_settings in
// user_settings.h): a number, 1 for "on", or the place of a word.
i32 usual_setting(const char* choice);

struct RuntimeConfig : UnusedRuntimeKeys {
    std::string language = "en";
    bool has_window_title = false;
    std::string window_title;
    bool has_controller = false;
    std::string controller; // "dualshock" or "digital"
    std::filesystem::path memcard_dir;
    std::string disc_speed;
    bool has_instant_max_per_frame = false;
    u32 instant_max_per_frame = 0;
    std::vector<WarmCdRoute> warm_cd_routes;
    bool fast_boot = false;
    bool openbios = true;
    bool bios_hle = true;
    bool bios_hle_keep_intro = false;
    bool hle_scheduler = true;
    bool overlay_cache = false;
    bool overlay_capture_history = false;
    std::string overlay_capture_persist_dir; // relative to the project root
    bool turbo_loads = false;
    bool has_turbo_loads = false;
    bool turbo_audio_sink = false;
    bool idle_skip = false;
    bool has_overlay_autocompile_cmd = false;
    std::string overlay_autocompile_cmd;
    bool has_overlay_autocompile_cmd_tcc = false;
    std::string overlay_autocompile_cmd_tcc;
    std::string overlay_backend;
    u32 overlay_region_floor = 0; // guest address, segment bits kept
    std::vector<u32> overlay_native_block;

    i32 supersampling = 1;
    i32 depth24_trailing_margin = 8;
    i32 internal_resolution = RESOLUTION_NOT_GIVEN;
    i32 resolution_reference_lines = 240;
    i32 window_width = 0;
    bool antialiasing = usual_setting("antialiasing");
    i32 texture_filtering = usual_setting("texture_filtering"); // 0 nearest, 1 bilinear
    i32 fmv_filter = 0;                                         // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
    i32 renderer = RENDERER_OPENGL;
    bool geometry_correction = usual_setting("geometry_correction");
    bool perspective_texturing = false;
    bool pgxp_cpu_mode = false;
    double pgxp_tolerance = 0.5;
    bool pgxp_position_fallback = true;
    bool pgxp_preserve_projection = false;
    bool pgxp_mod_only = false;
    bool offer_vulkan = false;
    bool low_latency_input = true;
    i32 vsync = 1; // 1 on, 0 off, -1 adaptive
    bool frame_interpolation = false;
    u32 frame_interpolation_fps = 0;                 // 0 = the display's rate
    i32 crt_filter = usual_setting("screen_filter"); // 0 raw, 1 crt, 2 composite, 3 trinitron
    bool scanlines = false;
    double scanline_strength = 0.5;
    bool auto_skip_fmv = false;
    u32 fmv_skip_total_table = 0; // guest address of 16-bit totals, one a movie
    u32 fmv_skip_movie_id = 0;    // guest address of the running movie's number
    i32 fmv_skip_end_total = 0;
    bool fmv_skip_no_xa = false;
    i32 fmv_skip_no_xa_hold = 4; // frames
    i32 aspect_ratio_num = 4;
    i32 aspect_ratio_den = 3;

    i32 buffer_ms = 180;
    bool spu_hq = usual_setting("spu_hq");

    i32 p1_mode = PAD_ANALOG;
    i32 p2_mode = PAD_ANALOG;
    bool has_p1_device = false;
    bool has_p2_device = false;
    std::string p1_device;
    std::string p2_device;
    bool lock_mode = false;
    std::vector<u32> guncon_ports;
    bool has_deadzone = false;
    u32 deadzone = 0; // stick units, 0..32767
    bool legacy_pad_config = false;
    u32 anti_deadzone = 0; // stick units
};

// Value readers that settings.toml shares; each answers whether the text is valid.
bool parse_resolution_word(const std::string& text, i32& resolution);
bool parse_ratio(const std::string& text, i32& num, i32& den); // "W:H" from 4:3 to 32:9
bool parse_vsync(const std::string& text, i32& interval);      // to 1, 0 or -1

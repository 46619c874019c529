// settings.toml: the player's choices, written by the launcher or by hand, read once at start-up. An entry is
// `set` only when the file held a usable value; otherwise it keeps the built-in default.
#pragma once

#include "config/unused_keys.h"

#include <array>
#include <filesystem>
#include <string>

struct AspectRatio {
    i32 num, den;
};

struct UserSettings : UnusedSettings {
    bool syntax_error = false; // the file is no TOML document; everything else holds its default
    std::string read_error;    // why a file that exists could not be read at all

    Setting<i32> renderer = 1; // 0 software, 1 opengl, 2 vulkan
    Setting<i32> supersampling = 1;
    Setting<i32> internal_resolution = 0; // as in RuntimeConfig
    Setting<i32> window_width = 1280;
    Setting<bool> antialiasing = true;
    Setting<i32> texture_filtering = 0; // 0 nearest, 1 bilinear
    Setting<i32> fmv_filter = 0;        // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
    Setting<bool> geometry_correction = false;
    Setting<bool> perspective_texturing = false;
    Setting<i32> crt_filter = 0; // 0 raw, 1 crt, 2 composite, 3 trinitron
    Setting<bool> scanlines = false;
    Setting<double> scanline_strength = 0.5;
    Setting<bool> fxaa = false;
    Setting<i32> sharpen = 0;      // percent
    Setting<i32> brightness = 100; // percent
    Setting<i32> upscaler = 0;     // 0 off, 1 FSR 1, 2 NIS
    Setting<i32> upscaler_sharpness = 50;
    Setting<bool> fps_counter = false;
    Setting<i32> crosshair = 1;
    Setting<i32> crosshair_style = 0;
    Setting<i32> crosshair_size = 1;
    Setting<i32> aim_speed = 100; // percent
    Setting<bool> auto_skip_fmv = false;
    Setting<bool> turbo_loads = false;
    Setting<bool> fast_boot = false;
    Setting<bool> bios_hle = false;
    Setting<i32> fullscreen = 0; // 0 windowed, 1 borderless, 2 fullscreen
    Setting<bool> low_latency_input = true;
    Setting<i32> vsync = 1; // 1 on, 0 off, -1 adaptive
    Setting<bool> frame_interpolation = false;
    Setting<i32> frame_interpolation_fps = 0;
    Setting<AspectRatio> aspect_ratio = AspectRatio{4, 3};
    Setting<bool> rewind = false;
    Setting<i32> rewind_depth = 50;
    Setting<i32> rewind_interval = 15;
    // Gamepad binding codes: 0 none, 1..26 a button, 100..111 a direction, above 1000 a mask of buttons.
    Setting<i32> rewind_pad = 1272;
    Setting<i32> save_state_menu_pad = 2040;
    Setting<i32> fast_forward_pad = 1528;
    Setting<i32> fast_forward_toggle_pad = 0;
    Setting<bool> spu_hq = false;
    Setting<i32> frequency = 44100; // Hz
    Setting<i32> volume = 100;      // percent
    Setting<i32> latency_ms = 180;
    Setting<i32> monitor = 0;
    Setting<bool> stretch = false;
    Setting<bool> fmv_fill = false;
    Setting<std::filesystem::path> bios_path;
    Setting<std::filesystem::path> disc_path;
    Setting<i32> disc_selected = 1;
    Setting<std::filesystem::path> memcard_dir;
    Setting<std::filesystem::path> memcard_card1;
    Setting<std::filesystem::path> memcard_card2;
    Setting<bool> memcard_enable1 = true;
    Setting<bool> memcard_enable2 = true;
    std::array<Setting<std::string>, 5> player_device = {
        {{"keyboard"}, {"none"}, {"none"}, {"none"}, {"none"}}};
    std::array<Setting<i32>, 5> player_mode = {1, 1, 1, 1, 1};                    // PadMode
    std::array<Setting<i32>, 5> player_deadzone = {3277, 3277, 3277, 3277, 3277}; // stick units
    Setting<i32> deadzone = 3277;
    Setting<std::string> language = std::string("en");
};

// Never throws or prints; a missing file and unusable values leave the defaults.
UserSettings load_user_settings(const std::filesystem::path& path);

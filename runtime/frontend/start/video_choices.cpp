// Each layer overwrites what it sets.
#include "base/environment.h"
#include "config/runtime_config.h"
#include "frontend/start/startup.h"
#include "frontend/start/video_setup.h"
#include "frontend/window/frame_smoothing.h"
#include "gpu/display_aspect.h"
#include "gpu/opengl/present_settings.h"

#include <cstdio>
#include <cstdlib>

VideoChoices video;

static void take_game(const RuntimeConfig& game) {
    video.renderer_requested = game.renderer;
    video.internal_scale = game.supersampling;
    video.internal_resolution_lines = game.internal_resolution;
    video.reference_lines = game.resolution_reference_lines;
    video.texture_filter = game.texture_filtering;
    video.fmv_filter = game.fmv_filter;
    video.antialiasing = game.antialiasing;
    video.vsync_setting = game.vsync;
    video.crt_filter = game.crt_filter;
    video.window_width = game.window_width;
    video.depth24_trailing_margin = game.depth24_trailing_margin;
    video.frame_blend_enabled = game.frame_interpolation;
    video.frame_interpolation_fps = (i32)game.frame_interpolation_fps;
    video.scanlines = game.scanlines;
    video.scanline_strength = game.scanline_strength;
    gl_set_display_aspect(game.aspect_ratio_num, game.aspect_ratio_den);
}

template <typename Value, typename Choice> static void take(const Setting<Value>& setting, Choice& choice) {
    if (setting.set) choice = setting.value;
}

static void take_settings(const UserSettings& settings, bool offer_vulkan) {
    take(settings.renderer, video.renderer_requested);
    if (settings.renderer.set && video.renderer_requested == RENDERER_VULKAN && !offer_vulkan) {
        printf(
            "vantrel: settings requested Vulkan, but this game does not offer Vulkan in the launcher; using OpenGL.\n");
        video.renderer_requested = RENDERER_OPENGL;
    }
    video.window_mode_setting = settings.fullscreen.value;
    video.monitor = settings.monitor.value;
    video.fps_counter = settings.fps_counter.value;
    // A scale of the player's own replaces the game's choice of lines.
    if (settings.supersampling.set) video.internal_resolution_lines = 0;
    take(settings.supersampling, video.internal_scale);
    take(settings.internal_resolution, video.internal_resolution_lines);
    take(settings.texture_filtering, video.texture_filter);
    take(settings.fmv_filter, video.fmv_filter);
    take(settings.antialiasing, video.antialiasing);
    take(settings.vsync, video.vsync_setting);
    take(settings.crt_filter, video.crt_filter);
    take(settings.window_width, video.window_width);
    take(settings.frame_interpolation, video.frame_blend_enabled);
    take(settings.frame_interpolation_fps, video.frame_interpolation_fps);
    take(settings.scanlines, video.scanlines);
    take(settings.scanline_strength, video.scanline_strength);
    const AspectRatio& aspect = settings.aspect_ratio.value;
    if (settings.aspect_ratio.set) gl_set_display_aspect(aspect.num, aspect.den);
}

// Wider pictures and pictures in between need the game's own cooperation, which its mods bring.
static void leave_to_mods() {
    if (video.frame_blend_enabled || video.frame_interpolation_fps)
        printf(
            "vantrel: Frame interpolation is mod-owned for this title; ignoring the legacy Settings value\n");
    video.frame_blend_enabled = false;
    video.frame_interpolation_fps = 0;
    const i32 num = selected_display_aspect_num, den = selected_display_aspect_den;
    if (3 * num != 4 * den)
        printf("vantrel: widescreen is mod-owned on PSX; clamping display aspect %d:%d -> 4:3\n", num, den);
    display_aspect_reset();
}

static void take_environment() {
    video.vsync_setting = env_decimal("PSX_VSYNC", video.vsync_setting);
    video.frame_blend_enabled = env_decimal("PSX_FRAME_INTERPOLATION", 0) != 0;
    const i32 rate = env_decimal("PSX_FRAME_INTERPOLATION_FPS", 0);
    if (rate >= 90) video.frame_interpolation_fps = rate;
    video.force_cpu_present = env_flag("PSX_GL_FORCE_CPU_PRESENT", 0);
    video.scanlines = env_flag("PSX_SCANLINES", video.scanlines);
    if (const char* text = env_text("PSX_SCANLINE_STRENGTH")) {
        char* end;
        const double strength = strtod(text, &end);
        if (end != text && strength >= 0 && strength <= 1) video.scanline_strength = strength;
    }
    smooth_60 = env_decimal("PSX_SMOOTH_60FPS", 0) != 0;
    const char* lines = getenv("PSX_INTERNAL_RESOLUTION");
    if (lines && !parse_resolution_word(lines, video.internal_resolution_lines))
        printf(
            "vantrel: PSX_INTERNAL_RESOLUTION=%s not understood (native, 720p, 1080p, 1440p, 4k, 5k, 8k, display, or lines)\n",
            lines);
}

void configure_video(const Startup& startup) {
    take_game(startup.game.runtime);
    take_settings(startup.settings, startup.game.offer_vulkan);
    leave_to_mods();
    take_environment();
}

bool host_set_scanlines(int on, float strength) {
    video.scanlines = on != 0;
    if (strength >= 0 && strength <= 1) video.scanline_strength = strength;
    gl_set_scanlines(video.scanlines, (float)video.scanline_strength);
    return video.scanlines;
}

bool host_get_scanlines(float* strength) {
    if (strength) *strength = (float)video.scanline_strength;
    return video.scanlines;
}

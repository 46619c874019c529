// Each layer overwrites what it sets; choose_renderer then turns wishes into what the renderer can do.
#include "frontend/video_setup.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "config/runtime_config.h"
#include "frontend/startup.h"
#include "geometry/precision_geometry.h"
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"

#include <SDL3/SDL_video.h>

#include <algorithm>
#include <cstdio>

VideoChoices video;

constexpr i32 OPENGL_SCALE_MAX = 32, SOFTWARE_SCALE_MAX = 4;

static void take_game(const RuntimeConfig& game) {
    video.renderer_requested = game.renderer;
    video.internal_scale = game.supersampling;
    video.internal_resolution_lines = game.internal_resolution;
    video.reference_lines = game.resolution_reference_lines;
    video.texture_filter = game.texture_filtering;
    video.antialiasing = game.antialiasing;
    video.vsync_setting = game.vsync;
    video.crt_filter = game.crt_filter;
    video.window_width = game.window_width;
    video.depth24_trailing_margin = game.depth24_trailing_margin;
}

template <typename Value, typename Choice> static void take(const Setting<Value>& setting, Choice& choice) {
    if (setting.set) choice = setting.value;
}

static void take_settings(const UserSettings& settings, bool offer_vulkan) {
    take(settings.renderer, video.renderer_requested);
    if (settings.renderer.set && video.renderer_requested == RENDERER_VULKAN && !offer_vulkan) {
        printf(
            "vantrel: settings requested Vulkan, but this game does not offer Vulkan in the launcher; using "
            "OpenGL.\n");
        video.renderer_requested = RENDERER_OPENGL;
    }
    // A scale of the player's own replaces the game's choice of lines.
    if (settings.supersampling.set) video.internal_resolution_lines = 0;
    take(settings.supersampling, video.internal_scale);
    take(settings.internal_resolution, video.internal_resolution_lines);
    take(settings.texture_filtering, video.texture_filter);
    take(settings.antialiasing, video.antialiasing);
    take(settings.vsync, video.vsync_setting);
    take(settings.crt_filter, video.crt_filter);
    take(settings.window_width, video.window_width);
    take(settings.fullscreen, video.window_mode_setting);
    take(settings.monitor, video.monitor);
}

static void take_environment() {
    video.vsync_setting = env_decimal("PSX_VSYNC", video.vsync_setting);
    const char* lines = getenv("PSX_INTERNAL_RESOLUTION");
    if (lines && !parse_resolution_word(lines, video.internal_resolution_lines))
        printf("vantrel: PSX_INTERNAL_RESOLUTION=%s not understood (native, 720p, 1080p, 1440p, 4k, 5k, 8k, "
               "display, "
               "or lines)\n",
               lines);
}

void configure_video(const Startup& startup) {
    take_game(startup.game.runtime);
    take_settings(startup.settings, startup.game.offer_vulkan);
    take_environment();
    if (startup.options.renderer_request >= 0) video.renderer_requested = startup.options.renderer_request;
}

static i32 display_lines() {
    const SDL_DisplayMode* mode = SDL_GetCurrentDisplayMode(SDL_GetPrimaryDisplay());
    if (!mode) return 0;
    return (i32)((float)mode->h * (mode->pixel_density > 0 ? mode->pixel_density : 1) + 0.5f);
}

// The smallest whole scale that gives the wanted lines.
static i32 choose_scale(i32 maximum) {
    i32 lines = video.internal_resolution_lines;
    if (lines) {
        if (lines == RESOLUTION_DISPLAY) lines = display_lines();
        const i32 reference = video.reference_lines < 1 ? 240 : video.reference_lines;
        return std::clamp(lines < 2 ? 1 : (lines + reference - 1) / reference, 1, maximum);
    }
    if (video.internal_scale > maximum)
        printf("vantrel: supersampling %dx clamped to %dx (%s maximum)\n", video.internal_scale, maximum,
               maximum == OPENGL_SCALE_MAX ? "opengl" : "software");
    return std::clamp(video.internal_scale, 1, maximum);
}

// Precise vertex positions and textures without the console's distortion.
static void choose_geometry(const Startup& startup) {
    const RuntimeConfig& game = startup.game.runtime;
    PgxpSettings settings = {game.geometry_correction,    game.perspective_texturing,
                             game.pgxp_cpu_mode,          (float)game.pgxp_tolerance,
                             game.pgxp_position_fallback, game.pgxp_preserve_projection,
                             game.pgxp_mod_only};
    take(startup.settings.geometry_correction, settings.geometry_correction);
    take(startup.settings.perspective_texturing, settings.perspective_texturing);
    PgxpReport report;
    const PgxpEffective chosen = pgxp_apply_env_overrides(&settings, &report);
    if (!chosen.geometry_correction && !chosen.perspective_texturing) return;
    printf("vantrel: geometry correction %s, perspective texturing %s%s%s%s\n",
           chosen.geometry_correction ? "on" : "off", chosen.perspective_texturing ? "on" : "off",
           chosen.culling ? ", precise culling" : "", report.requested ? " (PGXP mod)" : "",
           chosen.geometry_correction && video.internal_scale < 2
               ? " (needs [video] supersampling >= 2 to be visible)"
               : "");
}

int choose_renderer(Startup& startup) {
    if (video.renderer_requested == RENDERER_VULKAN) {
        printf(
            "vantrel: Vulkan renderer is not available in this build (PSX_ENABLE_VULKAN=OFF); using OpenGL "
            "instead.\n");
        video.renderer_requested = RENDERER_OPENGL;
    }
    // Online play needs the same picture on both sides; without a window there is no OpenGL.
    const bool software = startup.netplay.enabled || headless_mode;
    select_renderer_backend(software ? RENDERER_SOFTWARE : video.renderer_requested);
    printf("vantrel: renderer backend requested: %s\n", renderer_is_opengl() ? "opengl" : "software");
    gpu_init();
    const i32 scale = choose_scale(renderer_is_opengl() ? OPENGL_SCALE_MAX : SOFTWARE_SCALE_MAX);
    active_backend->set_internal_scale(scale);
    video.internal_scale = active_backend->get_internal_scale();
    active_backend->set_texture_filter(video.texture_filter);
    gpu_set_screen_filter((u32)video.crt_filter);
    if (scale > 1 || video.texture_filter)
        printf("vantrel: supersampling %dx (antialiasing %s, texture filter %s)\n", scale,
               video.antialiasing ? "on" : "off", video.texture_filter ? "bilinear" : "nearest");
    choose_geometry(startup);
    return GO_ON;
}

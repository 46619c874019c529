#include "gpu/widescreen.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "board/report_text.h"
#include "geometry/perspective.h"
#include "geometry/scene_activity.h"
#include "gpu/display.h"
#include "gpu/gpu_state.h"
#include "gpu/renderer_backend.h"
#include "gpu/shown_scene.h"
#include "gpu/widescreen_hooks.h"
#include "movie/mdec.h"

#include <algorithm>
#include <array>

i32 widescreen_mode;
i32 display_aspect_num = 4, display_aspect_den = 3;
i32 widescreen_ratio_num = 1, widescreen_ratio_den = 1;
i32 widescreen_margin_override = -1;
i32 widescreen_margin_extra, widescreen_bias_extra;
i32 widescreen_compose_centre = 1;
i32 widescreen_blank_refresh;
i32 widescreen_corner_hud;
i32 widescreen_native_wide;
u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;

// Is it a 3D scene?

static struct {
    bool force_3d, activity;
    u32 state_address;
    std::array<u32, 16> state_values;
    int state_count;
    int (*scene_callback)(), (*flat_callback)(), (*latch_callback)();
} rules;

// A scene that was seen stays one through frames without evidence.
static struct {
    bool evaluated, sticky;
    u32 frame, confirmed_frame;
} scene;

static struct {
    bool valid, held;
    i32 value = 1, key;
} latch;

enum : u32 { MOST_OF_A_MENU = 2 }; // units of 3D activity

// What has been projected since the game showed its last picture, and how many were shown for which it was
// nothing.
static struct {
    u32 total; // scene_activity.total then
    u32 flat_pictures;
} shown;

// The answer of the running frame.
static struct {
    i32 mode; // 0 = none yet
    u32 frame;
    bool flat, movie;
} answer;

static void decide_anew() { answer.mode = 0; }

void widescreen_set_force_3d(int on) { rules.force_3d = on != 0, decide_anew(); }
void widescreen_set_activity_detect(int on) { rules.activity = on != 0, decide_anew(); }
int widescreen_activity_detect() { return rules.activity; }

void widescreen_set_gameplay_state(u32 address, const u32* values, int count) {
    rules.state_address = address;
    rules.state_count = values ? std::clamp(count, 0, 16) : 0;
    std::copy_n(values, rules.state_count, rules.state_values.begin());
    decide_anew();
}

void widescreen_set_3d_callback(int (*callback)()) { rules.scene_callback = callback, decide_anew(); }
void widescreen_set_force_2d_callback(int (*callback)()) { rules.flat_callback = callback, decide_anew(); }
void widescreen_set_screen_latch_callback(int (*callback)()) {
    rules.latch_callback = callback;
    latch = {};
    decide_anew();
}

void widescreen_forget_scene() {
    const u32 long_past = (u32)frame_number - 1000;
    gpu_bookkeeping.scene = {long_past, long_past, long_past, long_past, long_past, 0, 0};
    scene_activity = {long_past, 0, 0, long_past, long_past, long_past, 0};
    scene = {};
    forget_drawn_scenes();
    shown = {0 - MOST_OF_A_MENU - 1, 0}; // the running picture may have been projected before
    decide_anew();
}

static bool projected_for_next_picture() { return scene_activity.total - shown.total > MOST_OF_A_MENU; }

void widescreen_picture_shown() {
    shown = {scene_activity.total, projected_for_next_picture() ? 0 : shown.flat_pictures + 1};
    decide_anew();
}

static u32 frames_since(u32 frame) { return (u32)frame_number - frame; }

// A scene goes on while the game computes. It ends with the first picture that needs none: most games project
// one picture while the one before is drawn, so that is the second after which nothing was projected.
static bool scene_was_active() {
    return frames_since(scene_activity.active_frame) < 46 &&
           (shown.flat_pictures < 2 || projected_for_next_picture());
}

// In spite of its name the variable makes every frame a scene.
static bool forced_3d() {
    static const bool environment = env_flag("PSX_WS_FORCE_2D", 0);
    return environment || rules.force_3d;
}

static bool mod_knows_scene() {
    return widescreen_mode == 2 && rules.scene_callback && rules.scene_callback();
}

int widescreen_scene_is_3d() {
    if (mod_knows_scene()) return 1;
    if (rules.state_address && rules.state_count) {
        const auto end = rules.state_values.begin() + rules.state_count;
        return std::find(rules.state_values.begin(), end, report_word_at(rules.state_address)) != end;
    }
    if (forced_3d()) return 1;
    if (rules.activity && scene_was_active()) return 1;
    return frames_since(gpu_bookkeeping.scene.sprite_tag_frame) < 3;
}

// Scenes reach far beyond the screen's sides, menus with a model in them don't.
static bool reaches_beyond_screen() {
    const u32 frame = (u32)frame_number;
    if (scene.evaluated && (i32)(frame - scene.frame) < 0) scene.sticky = false; // an older state was loaded
    scene.evaluated = true;
    scene.frame = frame;
    if (frames_since(gpu_bookkeeping.scene.offscreen_frame) < 7) {
        scene.sticky = true;
    } else if (!scene.sticky || frames_since(scene_activity.busy_frame) >= 3) {
        scene.sticky = scene.sticky && frames_since(scene.confirmed_frame) < 7;
        return scene.sticky;
    }
    scene.confirmed_frame = frame;
    return true;
}

static bool is_flat() {
    if (!widescreen_scene_is_3d()) {
        scene.sticky = false;
        return true;
    }
    return !mod_knows_scene() && !forced_3d() && !rules.activity && !reaches_beyond_screen();
}

static i32 latched(bool flat, bool movie) {
    const i32 wish = rules.latch_callback(), key = (i32)(gpu.display_start_y * 1024 + gpu.display_start_x);
    if (movie) {
        latch = {true, false, 1, latch.key};
        return 1;
    }
    latch.held = wish == 1 || (wish == 2 && latch.held && latch.key == key);
    if (wish == 1) latch.key = key;
    if (!latch.held || !latch.valid) latch.value = flat;
    latch.valid = true;
    return latch.value;
}

int widescreen_is_2d_screen() {
    if (!widescreen_mode) return 0;
    if (answer.mode != widescreen_mode || answer.frame != (u32)frame_number) {
        const bool forced = rules.flat_callback && rules.flat_callback();
        const bool movie = gpu.colour24 || mdec_decoded_recently(30);
        answer = {widescreen_mode, (u32)frame_number, forced || is_flat(), movie};
        if (forced) return 1;
    }
    if (widescreen_mode == 2 && rules.latch_callback) return latched(answer.flat, answer.movie);
    return answer.flat || answer.movie;
}

int widescreen_mod_decides() { return rules.flat_callback || rules.latch_callback; }

int widescreen_active() { return widescreen_mode == 2 && !widescreen_is_2d_screen(); }

int widescreen_geometry_widened() {
    if (!widescreen_wide_geometry || widescreen_is_2d_screen()) return 0;
    return widescreen_ratio_num != widescreen_ratio_den || (widescreen_mode == 2 && widescreen_margin() > 0);
}

// Columns.

static void nobody_computes() {}
void (*widescreen_changed)() = nobody_computes;

void widescreen_set_margin_override(i32 pixels) {
    widescreen_margin_override = pixels;
    widescreen_changed();
}

i32 widescreen_set_margin_extra(i32 pixels) {
    pixels = std::max(pixels, 0);
    widescreen_margin_extra = std::min(pixels, 256);
    return pixels;
}
i32 widescreen_set_bias_extra(i32 pixels) {
    pixels = std::max(pixels, 0);
    widescreen_bias_extra = std::min(pixels, 256);
    return pixels;
}

static bool draws_wider() { return widescreen_mode == 2 && 3 * display_aspect_num > 4 * display_aspect_den; }

static bool right_half_is_wide;

void widescreen_set_native_wide(int on, int right_half) {
    widescreen_native_wide = on != 0;
    right_half_is_wide = right_half == 1;
    widescreen_update_wide_surface();
}

int widescreen_native_wide_span(int* x, int* half_width, int* wide_width, int* margin) {
    if (!widescreen_native_wide || !draws_wider() || !gpu_in_gameplay_state()) return 0;
    DisplayGeometry display;
    get_display_geometry(&display);
    if (display.colour24 || display.display_off || display.width < 2 || display.width % 2 || !display.height)
        return 0;
    const i64 num = 3 * display_aspect_num, den = 4 * display_aspect_den;
    const int half = display.width / 2, whole = (int)((num * display.width + den / 2) / den);
    const int added = std::max(whole, half) - half;
    if (added < 2) return 0;
    const auto give = [](int* out, int value) {
        if (out) *out = value;
    };
    give(x, display.x + (right_half_is_wide ? half : 0));
    give(half_width, half);
    give(wide_width, half + 2 * (added / 2));
    give(margin, added / 2);
    return 1;
}

int widescreen_margin() {
    if (!draws_wider()) return 0;
    int margin;
    if (widescreen_native_wide_span(nullptr, nullptr, nullptr, &margin)) return margin;
    const i64 num = 3 * display_aspect_num, den = 4 * display_aspect_den;
    return (int)(((num - den) * gpu_display_width() + den) / (2 * den));
}

int widescreen_extra_width() { return widescreen_active() ? 2 * widescreen_margin() : 0; }

int widescreen_base_width() {
    int width;
    if (widescreen_native_wide_span(nullptr, &width, nullptr, nullptr)) return width;
    return gpu_display_width();
}

int widescreen_display_x_origin() {
    int x;
    return widescreen_native_wide_span(&x, nullptr, nullptr, nullptr) ? x : 0;
}

// The renderer's wide surfaces, one for each place in VRAM that the game displays from.

static void deselect() { backend_call<&RendererBackend::deselect_wide_surface>(); }

// The key of the surface on which the drawing area lies; -1 = it isn't displayed.
static i32 surface_of_drawing_area() {
    int x, width;
    if (widescreen_native_wide_span(&x, &width, nullptr, nullptr) && drawing_area_meets_display(x, width))
        return x;
    if (widescreen_native_wide) return -1;
    DisplayGeometry display;
    get_display_geometry(&display);
    const bool shown = !display.colour24 && !display.display_off && display.width && display.height;
    if (shown && drawing_area_meets_display(display.x, display.width)) return display.x;
    // The next picture is drawn where an earlier one was shown.
    const i32* recent = gpu_bookkeeping.recent_display_x;
    const i32* end = recent + gpu_bookkeeping.recent_display_x_count;
    return std::find(recent, end, (i32)gpu.draw_area_x1) != end ? (i32)gpu.draw_area_x1 : -1;
}

void widescreen_update_wide_surface() {
    if (!widescreen_active()) {
        backend_call<&RendererBackend::set_wide_region>(0, 0, 0, 0);
        return deselect();
    }
    const i32 margin = widescreen_margin();
    backend_call<&RendererBackend::set_wide_surface>(widescreen_base_width() + 2 * margin, margin);
    const i32 key = surface_of_drawing_area();
    if (key < 0) return deselect();
    backend_call<&RendererBackend::select_wide_surface>(key);
}

// Beside the first pictures of a scene nothing has been drawn yet, or something of an earlier one.
static void blacken_margins() {
    for (i32 i = 0; i < gpu_bookkeeping.recent_display_x_count; i++)
        backend_call<&RendererBackend::fill_wide_margins>(gpu_bookkeeping.recent_display_x[i], 0, VRAM_HEIGHT,
                                                          0, 3);
}

// They are there when the game has drawn both of its buffers anew.
static struct {
    bool wanted;
    u32 frame;
    u64 shown; // pictures until then
} missing_margins;

static void draw_margins_anew() {
    blacken_margins();
    missing_margins = {true, (u32)frame_number, gpu_display_start_change_count()};
}

static i32 was_active; // when the scene was followed last

void widescreen_follow_scene() {
    const i32 active = widescreen_active();
    if (active == was_active) return;
    was_active = active;
    widescreen_update_wide_surface();
    if (active) draw_margins_anew();
}

// A state holds only the console's picture, not what stood beside it.
void widescreen_state_loaded() {
    const u32 frame = (u32)frame_number;
    widescreen_forget_scene();
    // As if a scene went on; its next pictures tell whether that is so.
    gpu_bookkeeping.scene.sprite_tag_frame = frame;
    scene = {true, true, frame, frame};
    widescreen_update_wide_surface();
    was_active = widescreen_active();
    draw_margins_anew();
}

int widescreen_awaits_margins() {
    constexpr u32 PATIENCE = 8; // frames, for two pictures of the slowest game
    if (!missing_margins.wanted) return 0;
    const bool drawn = gpu_display_start_change_count() >= missing_margins.shown + 2;
    missing_margins.wanted = !drawn && frames_since(missing_margins.frame) <= PATIENCE && widescreen_active();
    return missing_margins.wanted;
}

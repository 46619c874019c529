// Two ways lead to a wider picture: mode 1 squashes the projection and stretches the picture, mode 2 draws on
// a wider surface.
#include "gpu/display_aspect.h"

#include "board/execution.h"
#include "geometry/perspective.h"
#include "gpu/widescreen.h"

#include <cstdio>

i32 selected_display_aspect_num = 4, selected_display_aspect_den = 3;
u8 display_aspect_adaptive;
i32 adaptive_aspect_max_num = 16, adaptive_aspect_max_den = 9;
void (*display_aspect_changed)();
u8 widescreen_hold;
u32 netplay_split_viewport;
u32 configured_sprite_anchor_addr;
u8 configured_hud_sprt_squash;

static u32 widescreen_enabled = 1;
static i32 widescreen_cached_mode = -1, widescreen_cached_num = 4, widescreen_cached_den = 3;

static bool aspect_is_valid(u32 num, u32 den) {
    return num >= 1 && num <= 99 && den >= 1 && den <= 99 && 3 * num >= 4 * den && 9 * num <= 32 * den;
}

void gl_set_display_aspect(i32 num, i32 den) {
    const bool valid = num > 0 && den > 0;
    selected_display_aspect_num = valid ? num : 4;
    selected_display_aspect_den = valid ? den : 3;
}

void display_aspect_reset() {
    gl_set_display_aspect(4, 3);
    display_aspect_adaptive = 0;
    adaptive_aspect_max_num = 16, adaptive_aspect_max_den = 9;
}

bool host_select_display_aspect(u32 num, u32 den) {
    if (!aspect_is_valid(num, den)) {
        fprintf(stderr, "vantrel: mod rejected invalid display aspect %u:%u\n", num, den);
        return false;
    }
    gl_set_display_aspect((i32)num, (i32)den);
    display_aspect_adaptive = 0;
    printf("vantrel: mod selected fixed display aspect %u:%u\n", num, den);
    return true;
}

bool host_select_adaptive_aspect(u32 max_num, u32 max_den) {
    const bool limited = max_num || max_den;
    if (limited && !aspect_is_valid(max_num, max_den)) {
        fprintf(stderr, "vantrel: mod rejected invalid adaptive display aspect %u:%u\n", max_num, max_den);
        return false;
    }
    display_aspect_adaptive = 1;
    adaptive_aspect_max_num = (i32)max_num, adaptive_aspect_max_den = (i32)max_den;
    printf("vantrel: mod selected adaptive display aspect (initial %d:%d, ", selected_display_aspect_num,
           selected_display_aspect_den);
    if (limited)
        printf("range 4:3 through %u:%u)\n", max_num, max_den);
    else
        printf("fit to window, no upper aspect limit)\n");
    return true;
}

bool host_apply_display_aspect(u32 num, i32 den, int adaptive) {
    if (adaptive) return host_select_adaptive_aspect(num, (u32)den);
    if (!host_select_display_aspect(num, (u32)den)) return false;
    if (display_aspect_changed) display_aspect_changed();
    widescreen_cached_mode = -1;
    widescreen_recompute_aspect();
    return true;
}

void widescreen_set_enabled(int flag) {
    widescreen_enabled = flag != 0;
    widescreen_cached_mode = -1;
    widescreen_recompute_aspect();
}

u32 widescreen_get_enabled() { return widescreen_enabled; }

// In mode 1 the projection and the 2D elements are squashed by the display's ratio to 4:3.
static void set_widescreen_state(i32 mode, i32 num, i32 den, u32 anchor_flag) {
    gte_aspect_set(mode == 1 ? num : 4, mode == 1 ? den : 3);
    widescreen_ratio_num = (i32)gte_aspect_num, widescreen_ratio_den = (i32)gte_aspect_den;
    display_aspect_num = num, display_aspect_den = den;
    widescreen_mode = mode;
    widescreen_sprite_anchor_addr = configured_sprite_anchor_addr;
    widescreen_sprite_anchor_flag = anchor_flag;
    widescreen_changed();
    widescreen_update_wide_surface();
}

void widescreen_recompute_aspect() {
    if (widescreen_hold) return;
    if (!game_entry_reached_flag) { // the BIOS draws for 4:3
        widescreen_hold = 1;
        widescreen_cached_mode = -1;
        return set_widescreen_state(0, 4, 3, 0);
    }
    const i32 num = selected_display_aspect_num, den = selected_display_aspect_den;
    const i32 mode = 3 * num == 4 * den ? 0 : netplay_split_viewport || !widescreen_enabled ? 1 : 2;
    if (mode == widescreen_cached_mode && num == widescreen_cached_num && den == widescreen_cached_den)
        return;
    widescreen_cached_mode = mode;
    widescreen_cached_num = num, widescreen_cached_den = den;
    set_widescreen_state(mode, num, den, configured_hud_sprt_squash);
}

void widescreen_follow_game() {
    if (widescreen_hold && game_entry_reached_flag) {
        widescreen_hold = 0;
        widescreen_cached_mode = -1;
    }
    widescreen_recompute_aspect();
    widescreen_follow_scene();
}

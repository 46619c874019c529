/*
 * Gives the plain picture's answers for widescreen, HUD, overlay, mod and OpenGL calls: flags
 * start at zero, lookups find nothing and notifications do nothing. Only the base width and the
 * origin derive a value, and both ask the span function first.
 */
#include "gpu/later_services.h"
#include "gpu/display.h"

i32 widescreen_native_wide;
i32 widescreen_blank_refresh;
i32 widescreen_corner_hud;
u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;
int widescreen_native_wide_span(int*, int*, int*, int*) { return 0; }
// The width is unset until the span function fills it, so it may be read only after a non-zero
// result. The constant 0 above leads to the display's width.
int widescreen_base_width() {
    int width;
    if (widescreen_native_wide_span(nullptr, &width, nullptr, nullptr)) return width;
    return gpu_display_width();
}
int widescreen_display_x_origin() {
    int x;
    return widescreen_native_wide_span(&x, nullptr, nullptr, nullptr) ? x : 0;
}
void widescreen_update_wide_surface() {}

i32 widescreen_hud_squash;
const HudItem* widescreen_hud_item(u32) { return nullptr; }
void widescreen_drop_hud_analysis() {}

void widescreen_analyse_display_list(u32) {}
void widescreen_check_display_list_node(u32, u32) {}
void widescreen_recheck_display_list_node(u32, u32) {}
void overlay_capture_preserve_outgoing(u32, u32) {}
void overlay_capture_note_dma_block(u32, u32, const u8*) {}
void mod_frame_tick() {}
void xlate_on_vram_upload(int, int, int, int) {}

int gl_wide_drawing_active() { return 0; }
void gl_count_oversized_wide(int) {}
void gl_draw_precise_triangle(const PreciseVertex*, u32, u32, u32, int, int, int) {}

#include "gpu/widescreen.h"
#include "geometry/perspective.h"
#include "gpu/display.h"

i32 widescreen_mode;
i32 widescreen_ratio_num = 1, widescreen_ratio_den = 1;
i32 display_aspect_num = 4, display_aspect_den = 3;
i32 widescreen_margin_override = -1;
i32 widescreen_margin_extra, widescreen_margin_doubled;
i32 widescreen_is_2d_screen() { return 0; }
i32 widescreen_geometry_widened() { return 0; }
i32 widescreen_margin() { return 0; }

[[gnu::constructor]] static void answer_geometry() {
    gte_screen_is_2d = widescreen_is_2d_screen;
    gte_picture_is_widened = widescreen_geometry_widened;
}

i32 widescreen_native_wide;
i32 widescreen_blank_refresh;
i32 widescreen_corner_hud;
u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;
int widescreen_native_wide_span(int*, int*, int*, int*) { return 0; }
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

// What is drawn wider than on the console: ratio, margins and the part of VRAM that has a wide surface. Mode
// 1 squashes 2D elements by the display's ratio, mode 2 draws a wider picture.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

extern i32 widescreen_mode; // 0 off
extern i32 widescreen_ratio_num, widescreen_ratio_den;
extern i32 display_aspect_num, display_aspect_den;
extern i32 widescreen_margin_override; // negative = none
extern i32 widescreen_margin_extra, widescreen_margin_doubled;
i32 widescreen_is_2d_screen(void);
i32 widescreen_geometry_widened(void); // wide geometry is on and has an effect
i32 widescreen_margin(void);

extern i32 widescreen_native_wide;   // a split screen's half is drawn wide
extern i32 widescreen_blank_refresh; // GP1(03) blackens the margins of the wide surfaces
extern i32 widescreen_corner_hud;    // full-width HUD frames reach into the margins
extern u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;
// The part of VRAM that is drawn wide; 0 = none. Outputs may be null.
int widescreen_native_wide_span(int* x, int* base_width, int* wide_width, int* margin);
int widescreen_base_width(void); // of that part, else of the display
int widescreen_display_x_origin(void);
void widescreen_update_wide_surface(void);

C_LINKAGE_END

// What is drawn wider than on the console: whether the game shows a scene that can be, how many columns are
// added, and which wide surface the renderer draws on. Mode 1 squashes the scene and its 2D elements and
// stretches the picture, mode 2 draws a wider picture.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

extern i32 widescreen_mode; // 0 off
extern i32 display_aspect_num, display_aspect_den;
extern i32 widescreen_ratio_num, widescreen_ratio_den; // mode 1: the aspect against 4:3; else equal

// Menus, loading pictures and movies keep their shape. One answer counts for a whole frame.
i32 widescreen_is_2d_screen(void);
i32 widescreen_scene_is_3d(void);
i32 widescreen_active(void);           // mode 2 draws wide
i32 widescreen_geometry_widened(void); // and precise positions beyond the console's range are drawn

// How the game shows a scene, from its description.
void widescreen_set_force_3d(int on);        // always
void widescreen_set_activity_detect(int on); // whenever the geometry coprocessor projects
int widescreen_activity_detect(void);
void widescreen_set_gameplay_state(u32 address, const u32* values,
                                   int count); // while a word has these values
// Or from its mods; null = nobody. The latch decides now (0), keeps the decision (1), or keeps it as long as
// the same part of VRAM is displayed (2).
void widescreen_set_3d_callback(int (*callback)(void));
void widescreen_set_force_2d_callback(int (*callback)(void));
void widescreen_set_screen_latch_callback(int (*callback)(void));
int widescreen_mod_decides(void); // when a scene is over

// Columns on each side. Those that the game computes with (widescreen/site_values.h) may be more.
i32 widescreen_margin(void);
void widescreen_set_margin_override(i32 pixels); // of what the game computes with; negative = none
i32 widescreen_extra_width(void);                // of the picture, on both sides together
extern i32 widescreen_margin_override;
extern i32 widescreen_margin_extra, widescreen_bias_extra;
i32 widescreen_set_margin_extra(i32 pixels); // 0 to 256; answers with what was wanted, from 0 up
i32 widescreen_set_bias_extra(i32 pixels);

extern i32 widescreen_compose_centre; // what VRAM shows stands in the middle of a wide surface
extern i32 widescreen_blank_refresh;  // GP1(03) blackens the margins of the wide surfaces
extern i32 widescreen_corner_hud;     // full-width HUD frames reach into the margins
extern u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;

// One half of a split screen, drawn as wide as the whole display.
void widescreen_set_native_wide(int on, int right_half);
extern i32 widescreen_native_wide;
// The part of VRAM that is drawn so; 0 = none. Outputs may be null.
int widescreen_native_wide_span(int* x, int* half_width, int* wide_width, int* margin);
int widescreen_base_width(void); // of that part, else of the display
int widescreen_display_x_origin(void);

// Called when the mode or the override changes: the game's own code may have to compute otherwise.
extern void (*widescreen_changed)(void);

// Selects the renderer's wide surface for the drawing area; due whenever that or the aspect changes.
void widescreen_update_wide_surface(void);
void widescreen_follow_scene(void);  // once a frame: the same when a scene begins or ends
void widescreen_picture_shown(void); // the game displays another part of VRAM

void widescreen_forget_scene(void); // the GPU was reset
void widescreen_state_loaded(void);
i32 widescreen_awaits_margins(void); // a new or loaded scene can't be shown yet; asked once a frame

C_LINKAGE_END

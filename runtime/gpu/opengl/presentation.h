// Puts a picture into the window once a frame: the displayed part of VRAM, straight from its surface, or
// pixels that the front end made. Over it stand the program's own messages and menus.
#pragma once

#include "base/types.h"

bool gl_create_presentation();
void gl_delete_presentation();

// x, y, width, height: the displayed part of VRAM at the console's scale. smooth: filtered when enlarged;
// fit43: in the shape of a television, whatever the display aspect. An unchanged picture isn't shown again.
void gl_present_display(i32 x, i32 y, i32 width, i32 height, int smooth, int fit43);
// The wide surface of a display that starts at the column `key`, in the display aspect. 0 = there is none.
int gl_present_wide_display(i32 key, i32 y, i32 height, int smooth);
// Pixels 0xAARRGGBB from the top; only the left content_width columns when that is not 0.
void gl_present_rgba(const u32* pixels, i32 width, i32 height, int smooth, int fit43, i32 content_width);
void gl_present_black();
void gl_present_last_frame();                     // again, with what now stands over it
extern u64 gl_present_count, gl_skipped_presents; // the second: pictures left out since they looked the same
int gl_present_forced(); // the next display is shown even if nothing in it has changed

// Artwork 0xAARRGGBB that fills the window behind the picture; null takes it away. 1 = done.
int gl_set_bezel_image(const u32* pixels, i32 width, i32 height);

// A picture in 4:3 that gl_set_fmv_fill may enlarge to the window's width. Whether pictures are shown between
// the game's own is gl_set_static_screen's.
void gl_set_static_screen_flag(int on);

// Where in the displayed picture a window position lies, from 0 to 1. 1 = inside, 0 = outside, -1
// = no window.
int gl_window_to_display(float* u, float* v, float window_x, float window_y);

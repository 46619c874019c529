// What the display shows: the displayed part of VRAM, and its pixels read straight out of VRAM as a
// television would colour them.
#pragma once

#include "base/types.h"

#include <cstddef>

// From the display registers. The 24-bit fields cut movies out of a frame that is taller than the picture.
struct DisplayGeometry {
    i32 x, y;          // display start in VRAM
    i32 width, height; // of the picture
    i32 frame_height;  // of the whole frame in 24-bit mode, else the height
    i32 top;           // 24-bit: first displayed line below the top of the frame
    i32 cut_top;       // 24-bit: lines above the first visible one
    i32 centre_offset; // of the vertical range from its usual centre
    i32 colour24;
    i32 display_off;

    void read_rgb(u32 px, u32 py, u8* r, u8* g, u8* b) const; // relative to the display start
    u32 read_argb(int px, int py) const;
};

void get_display_geometry(DisplayGeometry* out);
int displayed_height();                                       // 240 when unknown
bool drawing_area_meets_display(int first_column, int width); // and the displayed rows

// One row of the picture from the display start on. 15-bit rows go round at the end of the VRAM row, 24-bit
// ones are black past it.
void gpu_read_15bit_row_argb(const u32 start[2], u32 row, u32* out, u32 count);
void gpu_read_24bit_row_argb(const u32 start[2], u32 row, u32* out, u32 count);
// 24-bit pictures reach only as far as they were uploaded.
u32 gpu_24bit_visible_width(u32 x, u32 width);
int gpu_display_width();
int gpu_colour24_hold_tick();

// Colours what a renderer has read out, as the display would; nothing to do for raw colours.
void display_colour_pixels(u32* pixels, size_t count);

struct CrtColorTable;
const CrtColorTable* display_colour_table(); // null for the plain expansion
int gpu_set_screen_filter(u32 mode); // 0 raw, 1 crt, 2 composite, 3 trinitron; PSX_SCREEN overrides it

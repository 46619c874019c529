// Pictures of what the game displays from one place in VRAM, drawn wider than VRAM has room for: primitives
// go into the selected one as well. Its middle is what VRAM shows, its margins exist only here. Each belongs
// to the column at which the display starts, its key.
#pragma once

#include "gpu/opengl/surfaces.h"

#include <array>

// The one that is drawn on now; null = none. Its first column lies a margin before the display's.
extern const GlSurface* gl_wide_target;

// The VRAM columns [x0, x1) that the game displays of it.
struct GlWideCentre {
    i32 x0, x1;
};
GlWideCentre gl_wide_picture();
GlWideCentre gl_wide_centre(); // those that are taken over from VRAM, and need not be drawn twice
// Where primitives go on the selected surface, and how: their columns grow by a factor about one that stays.
struct GlWideStretch {
    float factor, centre;
};
struct GlWidePart {
    GlRect clip; // empty: nothing is drawn there
    GlWideStretch stretch;
};
std::array<GlWidePart, 3> gl_wide_parts(i32 stretched, i32 y, i32 rows); // stretched as in GlPrimitive

// With the middle taken over from VRAM; null when nothing was drawn for that key.
const GlSurface* gl_finished_wide_surface(i32 key);
void gl_delete_wide_surfaces();
void gl_for_wide_surfaces(void (*visit)(const GlSurface&));

// Makes an aspect narrower whose picture would be wider than the graphics card's textures. True: it did.
bool gl_limit_wide_aspect(i32 display_width, i32* num, i32* den);

// Since the start. `seconds` went into all of it, what had to be drawn first included.
struct GlWideStats {
    u64 selections, allocations, width_changes, fills; // fills: of rows and of margins
    double seconds;
};
extern GlWideStats gl_wide_stats;

// The renderer's operations (renderer_backend.h).
void gl_set_wide_surface(int width, int margin);
void gl_set_wide_region(int enabled, int x_offset, int clip_left, int clip_right);
void gl_select_wide_surface(int key);
void gl_deselect_wide_surface();
void gl_fill_wide_rows(int key, int y, int rows, u16 colour);
void gl_fill_wide_margins(int key, int y, int rows, u16 colour, int sides);
int gl_read_wide_rgba(u32* out, int stride_bytes, int key, int y, int rows);
int gl_read_wide_surface_rgba(u32* out, int capacity, u32* out_w, u32* out_h, int key);

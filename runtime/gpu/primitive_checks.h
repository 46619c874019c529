// What the executor asks about each primitive: is it too large, is it outside the drawing area, and what
// exact positions and depths do the precision records hold for its vertices?
#pragma once

#include "base/types.h"

int gpu_triangle_too_large(const int xs[], const int ys[], int a, int b); // of the vertices a, 1 and b
int gpu_outside_drawing_area(const int xs[], const int ys[], int count);

// How many pixels a polygon has inside the drawing area; never too few.
u32 gpu_covered_pixels(const int xs[], const int ys[], int count);

// The indices are those of the vertex words in the packet.
void gpu_send_precise_vertices(int i0, int i1, int i2, const int xs[3], const int ys[3]);
void gpu_send_vertex_depths(int i0, int i1, int i2);

// Draws a textured polygon of a widened picture straight through OpenGL; 0 = the usual way must draw it.
int gpu_draw_precise_wide_triangle();

// A quad that is a sprite, but whose vertices all have precise positions, is drawn as triangles.
int gpu_sprite_has_precise_vertices();

// The texture page of a polygon's second coordinate word becomes the current one.
void gpu_take_texture_page(u32 page);

struct PrecisionCounters {
    u64 vertex_snaps, oversize_triangles;
    u64 triangles_precise, triangles_mixed, triangles_plain;
    u64 depths_tried, depths_sent, depths_off, depths_without_source, depths_missing;
    u64 sprites_precise, sprites_mixed;
    u64 wide_triangles;
    // Textured polygons that could have been drawn so: all, without a full record, in their place anyway.
    u64 wide_tried, wide_without_record, wide_in_place;
};
extern PrecisionCounters precision_counters;

// The software renderer: draws into VRAM itself and, when asked, a second time into a mirror at two to four
// times the resolution and a third time into a wide picture of the displayed part. OpenGL calls the same
// operations and sets the same state, so that the 1x picture stays exact beside its own.
#pragma once

#include "gpu/renderer_backend.h"

// Drawing state of the following primitives.
extern u16* sw_vram;
extern i32 sw_area_x1, sw_area_y1, sw_area_x2, sw_area_y2; // inclusive
extern i32 sw_semi_enabled, sw_semi_mode;
extern i32 sw_mask_set, sw_mask_check;
extern u8 sw_tw_mask_x, sw_tw_mask_y, sw_tw_offset_x, sw_tw_offset_y; // texture window, in 8 texels
extern u8 sw_tex_r, sw_tex_g, sw_tex_b;                               // modulation in 5 bits, 16 = unchanged
extern i32 sw_raw_texture;
extern i32 sw_texture_filter; // bilinear

// The mirror of the whole VRAM at sw_internal_scale; null at scale 1.
extern u16* sw_hires;
extern i32 sw_internal_scale, sw_scaled_width, sw_scaled_height;

// Of the next triangle alone: positions in 16.16, and depth weights for perspective-correct textures.
extern i32 sw_precise_valid, sw_precise_x[3], sw_precise_y[3];
extern i32 sw_depth_valid;
extern float sw_depth_w[3];
extern u32 sw_perspective_triangles;

// What the software table holds, in its order.
void sw_backend_init(u16* vram);
void sw_set_internal_scale(int scale);
int sw_get_internal_scale();
int sw_set_texture_filter(int mode);
int sw_get_texture_filter();
void sw_set_semi_transparency(int enabled, int mode);
void sw_set_mask_bits(int set_mask, int check_mask);
void sw_set_texture_window(u32 bits);
void sw_set_texture_colour(int r, int g, int b, int raw);
void sw_set_precise_vertices(int valid, int x0, int y0, int x1, int y1, int x2, int y2);
void sw_set_vertex_depths(int valid, float w0, float w1, float w2);
void sw_fill_rect(int x, int y, int w, int h, u16 colour);
void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h);
void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 colour);
void sw_draw_shaded_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2);
void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2,
                               int u2, int v2, int clut_x, int clut_y, u32 texpage);
void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1,
                                      u32 c1, int x2, int y2, int u2, int v2, u32 c2, int clut_x, int clut_y,
                                      u32 texpage, int raw);
void sw_draw_flat_rect(int x, int y, int w, int h, u16 colour);
void sw_draw_textured_rect(int x, int y, int w, int h, int u, int v, int clut_x, int clut_y, u32 texpage);
void sw_draw_textured_rect_uv(int x, int y, int w, int h, int u0, int v0, int u1, int v1, int clut_x,
                              int clut_y, u32 texpage);
void sw_draw_flat_line(int x0, int y0, int x1, int y1, u16 colour);
void sw_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1);
int sw_read_rgba(u32* out, int stride_bytes, int x, int y, int w, int h);
int sw_read_scaled_rgba(u32* out, int stride_bytes, int x, int y, int w, int h);
void sw_write_pixel(int x, int y, u16 value);
u16 sw_read_pixel(int x, int y);
void sw_upload_rect(int x, int y, int w, int h, const u16* source);
void sw_download_rect(int x, int y, int w, int h, u16* destination);
void sw_set_drawing_area(int x1, int y1, int x2, int y2);
void sw_get_drawing_area(int* x1, int* y1, int* x2, int* y2);
void sw_set_drawing_offset(int x, int y);
void sw_set_wide_surface(int width, int margin);
void sw_set_wide_region(int enabled, int x_offset, int clip_left, int clip_right);
void sw_select_wide_surface(int key);
void sw_deselect_wide_surface();
void sw_fill_wide_rows(int key, int y, int rows, u16 colour);
void sw_fill_wide_margins(int key, int y, int rows, u16 colour, int sides);
int sw_read_wide_rgba(u32* out, int stride_bytes, int key, int y, int rows);
int sw_read_wide_surface_rgba(u32* out, int capacity, u32* out_w, u32* out_h, int key);

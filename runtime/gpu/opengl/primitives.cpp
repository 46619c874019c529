// Turns the GPU's triangles, rectangles and lines into vertices of the batch.
#include "gpu/opengl/primitives.h"

#include "gpu/opengl/batch.h"
#include "gpu/opengl/custom_textures.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/wide_drawing.h"
#include "gpu/opengl/wide_surfaces.h"
#include "gpu/software/backend.h"
#include "gpu/texel_range.h"
#include "gpu/widescreen_hooks.h"

#include <algorithm>
#include <cmath>

GlDrawState gl_draw_state;

enum { UNTEXTURED = 3 };

struct Texturing {
    u32 texpage, clut_x, clut_y;
    bool raw;
    i32 filter;
};

static i32 blending() { return sw_semi_enabled ? sw_semi_mode + 1 : 0; }

static u32 drawing_word() { // of every vertex: texture window and mask bit
    return sw_tw_mask_x | (u32)sw_tw_mask_y << 5 | (u32)sw_tw_offset_x << 10 | (u32)sw_tw_offset_y << 15 |
           (u32)(sw_mask_set != 0) << 20;
}

static u32 texture_word(const Texturing& t) {
    const u32 page = t.texpage & 31, depth = std::min(t.texpage >> 7 & 3, 2u);
    return page | depth << 5 | (u32)t.raw << 7 | (u32)blending() << 8 | (t.clut_x & 1023) << 11 |
           (t.clut_y & 511) << 21;
}

// The pixels that vertices may cover, inside the drawing area.
static VramRect covered_by(const GlVertex* vertices, i32 count) {
    float x0 = vertices[0].x, x1 = x0, y0 = vertices[0].y, y1 = y0;
    for (i32 i = 1; i < count; i++) {
        x0 = std::min(x0, vertices[i].x), x1 = std::max(x1, vertices[i].x);
        y0 = std::min(y0, vertices[i].y), y1 = std::max(y1, vertices[i].y);
    }
    const VramRect area = {sw_area_x1, sw_area_y1, sw_area_x2, sw_area_y2};
    return VramRect{(i32)std::floor(x0), (i32)std::floor(y0), (i32)std::ceil(x1), (i32)std::ceil(y1)}
        .within(area)
        .within(ALL_OF_VRAM);
}

static void emit(bool textured, i32 filter, const GlVertex* vertices, i32 count) {
    const GlCustomTexture texture = textured ? gl_custom_texture : GlCustomTexture{};
    VramRect covered = covered_by(vertices, count);
    // What lies beside the drawing area changes a wide surface in these rows.
    if (gl_wide_target && covered.x0 > covered.x1) covered.x0 = covered.x1 = sw_area_x1;
    const i32 stretched = gl_wide_target ? nw_primitive_selected() : 0;
    if (!covered.empty())
        gl_emit({textured, blending(), filter, covered, stretched, texture}, vertices, count);
}

// Brings over what an earlier primitive drew into this one's texture or palette.
static void renew_texture(const Texturing& t, const u8 (&limits)[4]) {
    const i32 depth = (i32)std::min(t.texpage >> 7 & 3, 2u), shift = 2 - depth;
    const i32 x = (i32)(t.texpage & 15) * 64, y = (i32)(t.texpage & 16) * 16;
    const bool windowed = sw_tw_mask_x || sw_tw_mask_y;
    VramRect page = {x, y, x + (255 >> shift), y + 255};
    if (!windowed) page = {x + (limits[0] >> shift), y + limits[1], x + (limits[2] >> shift), y + limits[3]};
    const auto renew = [](const VramRect& rect) {
        gl_pack_hires(rect);
        if (rect.x1 > 1023) gl_pack_hires({0, rect.y0, rect.x1 - 1024, rect.y1});
    };
    renew(page);
    const i32 clut_x = (i32)t.clut_x & 1023, clut_y = (i32)t.clut_y & 511;
    if (depth < 2) renew({clut_x, clut_y, clut_x + (depth ? 255 : 15), clut_y});
}

// One texture coordinate of a primitive: the texels it may touch, and what its corners need added so that
// every pixel samples the console's texel. The console takes a coordinate at the pixel's corner and rounds
// down, or up where it runs backwards along an axis; the surfaces sample 1/64 inside.
struct Axis {
    float shift;
    u8 lowest, highest;
};

static Axis axis(i32 lowest, i32 highest, i32 direction, float gradient) {
    constexpr float ROUNDING = 1 / 512.0f;
    const TexelRange range = texel_range(lowest, highest, direction);
    return {(direction < 0 ? 1 - ROUNDING : ROUNDING) - gradient / 64, (u8)range.lowest, (u8)range.highest};
}

static Axis triangle_axis(const i32 (&a)[3], const i32 (&x)[3], const i32 (&y)[3]) {
    const TexelGradient run(a, x, y);
    const bool flat = run.area && !gl_draw_state.perspective;
    return axis(std::min({a[0], a[1], a[2]}), std::max({a[0], a[1], a[2]}), run.direction(),
                flat ? (float)(run.along_x + run.along_y) / (float)run.area : 0);
}

static Axis rectangle_axis(i32 from, i32 to, i32 length) {
    return axis(std::min(from, to), std::max(from, to), (to > from) - (to < from),
                (float)(to - from) / (float)length);
}

struct Triangle {
    i32 x[3], y[3];
};

static void set_colour(GlVertex& vertex, float r, float g, float b) {
    vertex.colour[0] = r, vertex.colour[1] = g, vertex.colour[2] = b;
}

// VRAM colours are multiples of 8 on the surfaces, like every pixel that comes from VRAM.
static void set_colour15(GlVertex& vertex, u16 colour) {
    constexpr float STEP = 8 / 255.0f;
    set_colour(vertex, (float)(colour & 31) * STEP, (float)(colour >> 5 & 31) * STEP,
               (float)(colour >> 10 & 31) * STEP);
}

static void place(GlVertex& vertex, const Triangle& triangle, i32 i) {
    const bool precise = gl_draw_state.precise;
    vertex.x = precise ? gl_draw_state.precise_x[i] : (float)triangle.x[i];
    vertex.y = precise ? gl_draw_state.precise_y[i] : (float)triangle.y[i];
    vertex.depth = gl_draw_state.perspective ? gl_draw_state.depth[i] : 0;
}

void gl_emit_textured_triangle(const i32 (&x)[3], const i32 (&y)[3], const i32 (&u)[3], const i32 (&v)[3],
                               const float (&colours)[3][3], u32 clut_x, u32 clut_y, u32 texpage, bool raw) {
    const Triangle triangle = {{x[0], x[1], x[2]}, {y[0], y[1], y[2]}};
    const Axis along_u = triangle_axis(u, x, y), along_v = triangle_axis(v, x, y);
    const bool deep = gl_draw_state.precise || gl_draw_state.perspective;
    const Texturing t = {texpage, clut_x, clut_y, raw,
                         gl_draw_state.texture_filter == 2 && !deep ? 0 : gl_draw_state.texture_filter};
    GlVertex vertices[3];
    for (i32 i = 0; i < 3; i++) {
        GlVertex& vertex = vertices[i];
        place(vertex, triangle, i);
        vertex.u = (float)u[i] + along_u.shift;
        vertex.v = (float)v[i] + along_v.shift;
        set_colour(vertex, colours[i][0], colours[i][1], colours[i][2]);
        vertex.limits[0] = along_u.lowest, vertex.limits[1] = along_v.lowest;
        vertex.limits[2] = along_u.highest, vertex.limits[3] = along_v.highest;
        vertex.texture = texture_word(t);
        vertex.window = drawing_word();
    }
    gl_upload_dirty_vram();
    renew_texture(t, vertices[0].limits);
    emit(true, t.filter, vertices, 3);
}

void gl_emit_precise_triangle(const PreciseVertex (&corners)[3], const u8 (&limits)[4], u32 clut_x,
                              u32 clut_y, u32 texpage, bool raw, bool perspective) {
    constexpr double FULL = 255 / 128.0; // of a colour that texels are multiplied with
    const Texturing t = {texpage, clut_x, clut_y, raw, gl_draw_state.texture_filter};
    GlVertex vertices[3];
    for (i32 i = 0; i < 3; i++) {
        const PreciseVertex& corner = corners[i];
        GlVertex& vertex = vertices[i];
        vertex.x = (float)(corner.xw / corner.w), vertex.y = (float)(corner.yw / corner.w);
        vertex.u = (float)corner.u, vertex.v = (float)corner.v;
        vertex.depth = perspective ? (float)(1 / corner.w) : 0;
        set_colour(vertex, (float)(corner.r * FULL), (float)(corner.g * FULL), (float)(corner.b * FULL));
        std::copy_n(limits, 4, vertex.limits);
        vertex.texture = texture_word(t);
        vertex.window = drawing_word();
    }
    gl_upload_dirty_vram();
    renew_texture(t, limits);
    emit(true, t.filter, vertices, 3);
}

static void emit_flat(GlVertex* vertices, i32 count) {
    for (i32 i = 0; i < count; i++) {
        vertices[i].u = vertices[i].v = 0;
        std::fill_n(vertices[i].limits, 4, (u8)0);
        vertices[i].texture = UNTEXTURED << 5 | (u32)blending() << 8;
        vertices[i].window = drawing_word();
    }
    gl_upload_dirty_vram();
    emit(false, gl_draw_state.texture_filter, vertices, count); // the same, so that the batch goes on
}

void gl_emit_triangle(const i32 (&x)[3], const i32 (&y)[3], const u16 (&colours)[3]) {
    const Triangle triangle = {{x[0], x[1], x[2]}, {y[0], y[1], y[2]}};
    GlVertex vertices[3];
    for (i32 i = 0; i < 3; i++) {
        place(vertices[i], triangle, i);
        vertices[i].depth = 0;
        set_colour15(vertices[i], colours[i]);
    }
    emit_flat(vertices, 3);
}

// Two triangles from the corners upper left, upper right, lower left, lower right.
static void fill_quad(GlVertex (&vertices)[6], const GlVertex (&corners)[4]) {
    static const i32 order[6] = {0, 1, 2, 1, 2, 3};
    for (i32 i = 0; i < 6; i++) vertices[i] = corners[order[i]];
}

void gl_emit_rect(i32 x, i32 y, i32 w, i32 h, u16 colour) {
    // What covers the whole picture covers the wider one too.
    const GlWideCentre shown = gl_wide_picture();
    if (shown.x1 > shown.x0 && x <= shown.x0 && x + w >= shown.x1) {
        x = gl_wide_target->first_column;
        w = gl_wide_target->columns;
    }
    GlVertex corners[4], vertices[6];
    for (i32 i = 0; i < 4; i++) {
        corners[i].x = (float)(i & 1 ? x + w : x);
        corners[i].y = (float)(i & 2 ? y + h : y);
        corners[i].depth = 0;
        set_colour15(corners[i], colour);
    }
    fill_quad(vertices, corners);
    emit_flat(vertices, 6);
}

void gl_emit_textured_rect(i32 x, i32 y, i32 w, i32 h, i32 u0, i32 v0, i32 u1, i32 v1, u32 clut_x, u32 clut_y,
                           u32 texpage) {
    const Axis along_u = rectangle_axis(u0, u1, w), along_v = rectangle_axis(v0, v1, h);
    const Texturing t = {texpage, clut_x, clut_y, sw_raw_texture != 0, gl_draw_state.texture_filter & 1};
    GlVertex corners[4], vertices[6];
    for (i32 i = 0; i < 4; i++) {
        GlVertex& corner = corners[i];
        corner.x = (float)(i & 1 ? x + w : x);
        corner.y = (float)(i & 2 ? y + h : y);
        corner.u = (float)(i & 1 ? u1 : u0) + along_u.shift;
        corner.v = (float)(i & 2 ? v1 : v0) + along_v.shift;
        corner.depth = 0;
        const float(&colour)[3] = gl_draw_state.texture_colour;
        set_colour(corner, colour[0], colour[1], colour[2]);
        corner.limits[0] = along_u.lowest, corner.limits[1] = along_v.lowest;
        corner.limits[2] = along_u.highest, corner.limits[3] = along_v.highest;
        corner.texture = texture_word(t);
        corner.window = drawing_word();
    }
    gl_upload_dirty_vram();
    renew_texture(t, corners[0].limits);
    fill_quad(vertices, corners);
    emit(true, t.filter, vertices, 6);
}

// A line is a strip one console pixel thick whose ends are cut along the shorter axis, both
// end pixels included.
void gl_emit_line(i32 x0, i32 y0, i32 x1, i32 y1, u16 c0, u16 c1) {
    const float dx = (float)(x1 - x0), dy = (float)(y1 - y0);
    const bool flat = std::abs(dx) >= std::abs(dy);
    const float length = flat ? dx : dy, slope = length != 0 ? (flat ? dy : dx) / length : 0;
    const float ahead = length < 0 ? -0.5f : 0.5f;
    // The middle of a pixel's samples; where a line passes just between two pixels it takes the next one.
    const float middle = 0.5f - 0.5f / (float)gl_internal_scale;
    const float aside = (flat ? dy : dx) > 0 ? middle + 0.03125f : middle;

    GlVertex ends[2], corners[4], vertices[6];
    set_colour15(ends[0], c0);
    set_colour15(ends[1], length != 0 ? c1 : c0);
    for (i32 end = 0; end < 2; end++) {
        const float along =
            (float)(flat ? (end ? x1 : x0) : (end ? y1 : y0)) + middle + (end ? ahead : -ahead);
        const float across =
            (float)(flat ? (end ? y1 : y0) : (end ? x1 : x0)) + aside + slope * (end ? ahead : -ahead);
        for (i32 side = 0; side < 2; side++) {
            GlVertex& corner = corners[end * 2 + side];
            const float edge = across + (side ? 0.5f : -0.5f);
            corner.x = flat ? along : edge;
            corner.y = flat ? edge : along;
            corner.depth = 0;
            // The colours belong to the end pixels' centres, half a pixel inside.
            for (i32 i = 0; i < 3; i++) {
                const float beyond =
                    length != 0 ? (ends[1].colour[i] - ends[0].colour[i]) * 0.5f / std::abs(length) : 0;
                corner.colour[i] = ends[end].colour[i] + (end ? beyond : -beyond);
            }
        }
    }
    fill_quad(vertices, corners);
    emit_flat(vertices, 6);
}

// Rectangles and lines of the software renderer. A sprite's texels depend on the column and the row alone, so
// both are worked out once for the whole rectangle.
#include "gpu/software/surface.h"
#include "gpu/software/texels.h"

#include <algorithm>
#include <cstdlib>

static void sw_raster_flat_rect(const SwSurface& surface, int x, int y, int w, int h, u16 colour) {
    const PixelRules rules;
    const RowWriter write = row_writer(ROW_FLAT, rules);
    const int left = std::max(x, surface.clip_x1), right = std::min(x + w, surface.clip_x2 + 1);
    const int last = std::min(y + h - 1, surface.clip_y2);
    if (left >= right) return;
    for (int row = std::max(y, surface.clip_y1); row <= last; row++) {
        u16* target = surface.row(row);
        if (!sw_plain_loops)
            write(target + left, right - left, {nullptr, nullptr, colour}, rules.forced);
        else
            for (int i = left; i < right; i++) put_pixel(target + i, colour, rules);
    }
}

// The texel coordinate along one axis of a rectangle: start + step * change / divisor.
struct TexelAxis {
    int start, change, divisor;

    int at(int step) const { return start + step * change / divisor; }
    float between(int step) const { return (float)(step * change) / (float)divisor + (float)start; }
};

static bool draws_over_texture(const TextureSource& texture, const TexelAxis& u, const TexelAxis& v, int x,
                               int y, int w, int h) {
    const auto [u0, u1] = std::minmax({u.at(0), u.at(w - 1)});
    const auto [v0, v1] = std::minmax({v.at(0), v.at(h - 1)});
    return sw_texture_meets(texture, u0, u1, v0, v1, x, y, x + w - 1, y + h - 1);
}

static void raster_sprite(const SwSurface& surface, int x, int y, int w, int h, const TexelAxis& u,
                          const TexelAxis& v, const TextureSource& source) {
    const int left = std::max(x, surface.clip_x1), right = std::min(x + w, surface.clip_x2 + 1);
    const int top = std::max(y, surface.clip_y1), bottom = std::min(y + h, surface.clip_y2 + 1);
    if (left >= right || top >= bottom) return;

    const PixelRules rules;
    const u16 modulation = (u16)(sw_tex_r | sw_tex_g << 5 | sw_tex_b << 10);
    const float offset = sw_filter_offset(surface.scale);
    const auto filtered = [&](int column, int row) {
        return sw_fetch_texel_filtered(source.texpage, source.clut_x, source.clut_y,
                                       u.between(column) + offset, v.between(row) + offset);
    };
    if (sw_plain_loops || (surface.pixels == sw_vram && draws_over_texture(source, u, v, x, y, w, h))) {
        for (int row = top; row < bottom; row++)
            for (int i = left; i < right; i++)
                put_texel(surface.row(row) + i,
                          sw_texture_filter ? filtered(i - x, row - y)
                                            : sw_fetch_texel(u.at(i - x) & 255, v.at(row - y) & 255,
                                                             source.texpage, source.clut_x, source.clut_y),
                          sw_raw_texture ? RAW_TEXEL : modulation, rules);
        return;
    }

    const PreparedTexture texture(source);
    const RowWriter write = row_writer(sw_raw_texture ? ROW_TEXELS : ROW_TEXELS_FLAT, rules);
    for (int from = left; from < right; from += ROW_CHUNK) {
        const int count = std::min<int>(right - from, ROW_CHUNK);
        u8 columns[ROW_CHUNK];
        float filter_u[ROW_CHUNK], filter_v[ROW_CHUNK];
        u16 texels[ROW_CHUNK];
        for (int i = 0; i < count; i++) {
            columns[i] = texture.column((u8)u.at(from + i - x));
            filter_u[i] = u.between(from + i - x) + offset;
        }
        int fetched = -1; // texture row in `texels`: at high resolution it serves several rows
        for (int row = top; row < bottom; row++) {
            if (sw_texture_filter) {
                std::fill_n(filter_v, count, v.between(row - y) + offset);
                texture.fetch_filtered(filter_u, filter_v, texels, count);
            } else if (const int texture_row = texture.row((u8)v.at(row - y)); texture_row != fetched) {
                texture.fetch_row(columns, (u8)texture_row, texels, count);
                fetched = texture_row;
            }
            write(surface.row(row) + from, count, {texels, nullptr, modulation}, rules.forced);
        }
    }
}

static void sw_raster_textured_rect(const SwSurface& surface, int x, int y, int w, int h, int u, int v,
                                    const TextureSource& texture) {
    raster_sprite(surface, x, y, w, h, {u, 1, surface.scale}, {v, 1, surface.scale}, texture);
}

static void sw_raster_textured_rect_uv(const SwSurface& surface, int x, int y, int w, int h, int u0, int v0,
                                       int u1, int v1, const TextureSource& texture) {
    if (w > 0 && h > 0) raster_sprite(surface, x, y, w, h, {u0, u1 - u0, w}, {v0, v1 - v0, h}, texture);
}

void sw_draw_flat_rect(int x, int y, int w, int h, u16 colour) {
    const int s = sw_internal_scale;
    if (w < 1 || h < 1) return;
    sw_raster_flat_rect(sw_vram_surface(), x, y, w, h, colour);
    if (sw_hires) sw_raster_flat_rect(sw_hires_surface(), x * s, y * s, w * s, h * s, colour);
    if (!sw_wide_current) return;
    // What covers the whole display covers its margins too.
    if (sw_wide_covers_display(x, w))
        return sw_raster_flat_rect(sw_wide_surface(), 0, y * s, s * sw_wide_surface_width(), h * s, colour);
    for (const SwWidePart& part : sw_wide_parts()) {
        const int left = part.place((float)x), right = part.place((float)(x + w));
        sw_raster_flat_rect(part.surface, left, y * s, right - left, h * s, colour);
    }
}

void sw_draw_textured_rect(int x, int y, int w, int h, int u, int v, int clut_x, int clut_y, u32 texpage) {
    const int s = sw_internal_scale;
    const TextureSource texture{texpage, (u32)clut_x, (u32)clut_y};
    if (w < 1 || h < 1) return;
    if (sw_texture_filter) sw_rectangle_uv_limits(u, u + w, v, v + h);
    sw_raster_textured_rect(sw_vram_surface(), x, y, w, h, u, v, texture);
    if (sw_hires) sw_raster_textured_rect(sw_hires_surface(), x * s, y * s, w * s, h * s, u, v, texture);
    if (!sw_wide_current) return;
    for (const SwWidePart& part : sw_wide_parts()) {
        const int left = part.place((float)x), right = part.place((float)(x + w));
        if (part.factor != 1)
            sw_raster_textured_rect_uv(part.surface, left, y * s, right - left, h * s, u, v, u + w, v + h,
                                       texture);
        else
            sw_raster_textured_rect(part.surface, left, y * s, right - left, h * s, u, v, texture);
    }
}

void sw_draw_textured_rect_uv(int x, int y, int w, int h, int u0, int v0, int u1, int v1, int clut_x,
                              int clut_y, u32 texpage) {
    const int s = sw_internal_scale;
    const TextureSource texture{texpage, (u32)clut_x, (u32)clut_y};
    if (w < 1 || h < 1) return;
    if (sw_texture_filter) sw_rectangle_uv_limits(u0, u1, v0, v1);
    sw_raster_textured_rect_uv(sw_vram_surface(), x, y, w, h, u0, v0, u1, v1, texture);
    if (sw_hires)
        sw_raster_textured_rect_uv(sw_hires_surface(), x * s, y * s, w * s, h * s, u0, v0, u1, v1, texture);
    if (!sw_wide_current) return;
    for (const SwWidePart& part : sw_wide_parts()) {
        const int left = part.place((float)x), right = part.place((float)(x + w));
        sw_raster_textured_rect_uv(part.surface, left, y * s, right - left, h * s, u0, v0, u1, v1, texture);
    }
}

// A point of a line, as a block of the surface's scale whose corner is (x, y).
static void plot(const SwSurface& surface, int x, int y, u16 colour, const PixelRules& rules) {
    const int last_row = std::min(y + surface.scale - 1, surface.clip_y2);
    const int last_column = std::min(x + surface.scale - 1, surface.clip_x2);
    for (int row = std::max(y, surface.clip_y1); row <= last_row; row++)
        for (int column = std::max(x, surface.clip_x1); column <= last_column; column++)
            put_pixel(surface.row(row) + column, colour, rules);
}

// Bresenham steps with both ends; colour_at(k) is the colour of the point after k steps.
template <typename ColourAt> static void draw_line(int x0, int y0, int x1, int y1, ColourAt colour_at) {
    const PixelRules rules;
    const int s = sw_internal_scale;
    const SwSurface vram = sw_vram_surface();
    const SwSurface mirror = sw_hires ? sw_hires_surface() : SwSurface{};
    const SwSurface wide = sw_wide_current ? sw_wide_surface() : SwSurface{};

    const int dx = std::abs(x1 - x0), dy = std::abs(y1 - y0);
    const int step_x = x0 < x1 ? 1 : -1, step_y = y0 < y1 ? 1 : -1;
    int error = dx - dy;
    for (int steps = 0;; steps++) {
        const u16 colour = colour_at(steps);
        plot(vram, x0, y0, colour, rules);
        if (sw_hires) plot(mirror, x0 * s, y0 * s, colour, rules);
        if (sw_wide_current) plot(wide, s * sw_wide_place(x0), y0 * s, colour, rules);
        if (x0 == x1 && y0 == y1) return;
        const int twice = 2 * error;
        if (twice >= -dy) error -= dy, x0 += step_x;
        if (twice <= dx) error += dx, y0 += step_y;
    }
}

void sw_draw_flat_line(int x0, int y0, int x1, int y1, u16 colour) {
    draw_line(x0, y0, x1, y1, [=](int) { return colour; });
}

void sw_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    const int length = std::max({std::abs(x1 - x0), std::abs(y1 - y0), 1});
    draw_line(x0, y0, x1, y1, [=](int steps) {
        const auto part = [&](int shift) {
            const int from = c0 >> shift & 31, to = c1 >> shift & 31;
            return (from + steps * (to - from) / length) << shift;
        };
        return (u16)(part(0) | part(5) | part(10));
    });
}

// Triangles of the software renderer. Edges are integers in 32.32, so that two triangles never share a pixel;
// colours and texture coordinates run in single precision along the edges and across each row.
#include "gpu/software/surface.h"
#include "gpu/software/texels.h"

#include <algorithm>

namespace {

// A corner on one surface with its attributes.
template <int Attributes> struct Corner {
    i32 x, y;
    // One element more than counted, because a flat triangle has no attributes and an array of
    // length 0 isn't standard C++.
    float a[Attributes + 1];
};

struct Edge {
    i32 x, y;
    i64 slope; // 32.32, rounded away from zero

    Edge(i32 xa, i32 ya, i32 xb, i32 yb) : x(xa), y(ya), slope(0) {
        const i64 dx = (i64)xb - xa, dy = (i64)yb - ya;
        // An edge without height keeps slope 0 and is spared the division. The bias rounds
        // outwards: dx = 1, dy = 3 gives (2^32 + 2) / 3 = 1431655766, just above a third.
        if (dy > 0) slope = ((dx << 32) + (dx > 0 ? dy - 1 : dx < 0 ? 1 - dy : 0)) / dy;
    }
    // The edge's place in a row, rounded up.
    i32 at(i32 row) const { return (i32)((((i64)x << 32) + 0xFFFFF800 + slope * (row - y)) >> 32); }
};

// The pixels [from, to) of one row, which covers [left, right) before clipping.
struct Span {
    i32 y, left, right, from, to;

    // Measured from the unclipped ends, so clipping doesn't shift attributes: in a row from -10 to
    // 30, x = 0 has 0.25. Needs left < right, which walk_triangle makes sure of.
    float fraction(i32 x) const { return (float)(x - left) / (float)(right - left); }
};

// An attribute along a row: its value at the left end and the change up to the right end.
template <int Attributes> struct Slopes {
    float start[Attributes + 1];
    float change[Attributes + 1];

    float at(int attribute, float fraction) const { return start[attribute] + fraction * change[attribute]; }
};

// Calls draw(span, slopes) for each visible row. Whole edge values are those of the plain Gouraud triangle.
template <bool WholeEdges, int Attributes, typename DrawSpan>
void walk_triangle(const SwSurface& surface, Corner<Attributes> (&corners)[3], DrawSpan draw) {
    std::sort(corners, corners + 3, [](const auto& a, const auto& b) { return a.y < b.y; });
    const auto& [top, middle, bottom] = corners;
    // Edges run downwards whatever order the corners came in, so two triangles with a common edge
    // compute the same columns for it.
    const Edge long_edge(top.x, top.y, bottom.x, bottom.y);
    const Edge upper(top.x, top.y, middle.x, middle.y), lower(middle.x, middle.y, bottom.x, bottom.y);

    const auto edge_values = [](const Corner<Attributes>& a, const Corner<Attributes>& b, i32 y,
                                float* values) {
        const float fraction = (float)(y - a.y) / (float)std::max(b.y - a.y, 1);
        for (int i = 0; i < Attributes; i++) {
            const float change = fraction * (b.a[i] - a.a[i]);
            // With WholeEdges the change loses its fraction towards zero: from 0 to 31 over ten
            // rows, row 3 has 9 and not 9.3; from 31 to 0 it has 31 - 9 = 22.
            values[i] = a.a[i] + (WholeEdges ? (float)(i32)change : change);
        }
    };

    // The bottom corner's row is left out, so that a triangle starting there doesn't draw it
    // again; clip_y2 itself is still drawn.
    const i32 last = std::min(bottom.y - 1, surface.clip_y2);
    for (i32 y = std::max(top.y, surface.clip_y1); y <= last; y++) {
        // The middle corner's row counts as the lower edge's. With a flat top no row is above, and
        // with a flat bottom none is below, so an edge without height is never used.
        const bool above = y < middle.y;
        const i32 long_x = long_edge.at(y), short_x = (above ? upper : lower).at(y);
        const bool long_left = long_x <= short_x;
        Span span{y, std::min(long_x, short_x), std::max(long_x, short_x), 0, 0};
        span.from = std::max(span.left, surface.clip_x1);
        span.to = std::min(span.right, surface.clip_x2 + 1);
        // Also skips rows whose edges round to the same column, so draw never gets a span of width
        // 0 to divide by.
        if (span.from >= span.to) continue;

        Slopes<Attributes> slopes;
        if constexpr (Attributes > 0) {
            float ends[2][Attributes];
            // ends[0] is the left end: the long edge goes there when it lies on the left, else the
            // short one does.
            edge_values(top, bottom, y, ends[!long_left]);
            if (above)
                edge_values(top, middle, y, ends[long_left]);
            else
                edge_values(middle, bottom, y, ends[long_left]);
            for (int i = 0; i < Attributes; i++) {
                slopes.start[i] = ends[0][i];
                slopes.change[i] = ends[1][i] - ends[0][i];
            }
        }
        draw(span, slopes);
    }
}

i32 times_scale(i32 position, i32 scale) { // 16.16 to whole pixels, halves away from zero
    // The product needs 64 bits. 1.5 at scale 3 is 4.5 and becomes 5; -1.5 becomes -5, because the
    // negative branch shifts the magnitude. Shifting the signed sum would give -4.
    const i64 scaled = (i64)position * scale;
    return (i32)(scaled >= 0 ? (scaled + 0x8000) >> 16 : -((0x8000 - scaled) >> 16));
}

// VRAM itself, which the middle of a wide surface is taken from, has whole positions.
i32 place_on_wide_surface(i32 position) {
    return sw_hires ? times_scale(position, sw_internal_scale) : position >> 16;
}

// Draws one triangle on VRAM, then on the mirror and the wide surface where they exist. What was said about
// this triangle alone is forgotten afterwards.
template <typename Raster> void draw_on_surfaces(const int (&x)[3], const int (&y)[3], Raster raster) {
    raster(sw_vram_surface(), x, y);
    const i32 s = sw_internal_scale;
    int places[3], rows[3];
    if (sw_hires) {
        for (int i = 0; i < 3; i++) {
            places[i] = sw_precise_valid ? times_scale(sw_precise_x[i], s) : x[i] * s;
            rows[i] = sw_precise_valid ? times_scale(sw_precise_y[i], s) : y[i] * s;
        }
        raster(sw_hires_surface(), places, rows);
    }
    if (sw_wide_current) {
        for (int i = 0; i < 3; i++)
            rows[i] = sw_precise_valid ? place_on_wide_surface(sw_precise_y[i]) : y[i] * s;
        // The parts' clips don't overlap, so drawing the entire triangle once for each part
        // touches no pixel twice.
        for (const SwWidePart& part : sw_wide_parts()) {
            for (int i = 0; i < 3; i++) {
                // At factor 1 the corners are rounded in integers like the mirror's and then
                // shifted by whole columns; place() would round in floating point. It takes 1x
                // positions and scales them itself, hence the division by 65536.
                if (sw_precise_valid && part.factor == 1)
                    places[i] = place_on_wide_surface(sw_precise_x[i]) + s * sw_wide_place(0);
                else
                    places[i] = part.place(sw_precise_valid ? (float)sw_precise_x[i] / 65536 : (float)x[i]);
            }
            raster(part.surface, places, rows);
        }
    }
    // Only after the last raster: the callbacks read sw_depth_valid and sw_wide_parts reads
    // sw_precise_valid.
    sw_precise_valid = sw_depth_valid = 0;
}

void sw_raster_flat_triangle(const SwSurface& surface, const int (&x)[3], const int (&y)[3], u16 colour) {
    const PixelRules rules;
    const RowWriter write = row_writer(ROW_FLAT, rules);
    const RowSource source{nullptr, nullptr, colour};
    Corner<0> corners[3] = {{x[0], y[0], {}}, {x[1], y[1], {}}, {x[2], y[2], {}}};
    walk_triangle<false>(surface, corners, [&](const Span& span, const auto&) {
        u16* row = surface.row(span.y);
        if (!sw_plain_loops)
            write(row + span.from, span.to - span.from, source, rules.forced);
        else
            for (i32 i = span.from; i < span.to; i++) put_pixel(row + i, colour, rules);
    });
}

// Between two colours no component leaves its five bits.
u16 packed_colour(int r, int g, int b) { return (u16)(r | g << 5 | b << 10); }

u16 shaded_colour(const Slopes<3>& slopes, float fraction) {
    // start is whole here, thanks to walk_triangle<true>, and the change is truncated by itself:
    // 31 falling to 0 gives 31 - 15 = 16 halfway, where truncating the sum would give 15.
    const auto part = [&](int i) { return (int)slopes.start[i] + (int)(fraction * slopes.change[i]); };
    return packed_colour(part(0), part(1), part(2));
}

void sw_raster_shaded_triangle(const SwSurface& surface, const int (&x)[3], const int (&y)[3],
                               const u16 (&colours)[3]) {
    const PixelRules rules;
    const RowWriter write = row_writer(ROW_COLOURS, rules);
    Corner<3> corners[3];
    for (int i = 0; i < 3; i++) {
        const u16 c = colours[i];
        corners[i] = {x[i], y[i], {(float)(c & 31), (float)(c >> 5 & 31), (float)(c >> 10 & 31)}};
    }
    walk_triangle<true>(surface, corners, [&](const Span& span, const Slopes<3>& slopes) {
        u16* row = surface.row(span.y);
        if (sw_plain_loops) {
            for (i32 i = span.from; i < span.to; i++)
                put_pixel(row + i, shaded_colour(slopes, span.fraction(i)), rules);
            return;
        }
        // Fractions come from the column in the whole row, so the borders between chunks leave no
        // seam.
        for (i32 from = span.from; from < span.to; from += ROW_CHUNK) {
            u16 buffer[ROW_CHUNK];
            const i32 count = std::min<i32>(span.to - from, ROW_CHUNK);
            for (i32 i = 0; i < count; i++) buffer[i] = shaded_colour(slopes, span.fraction(from + i));
            write(row + from, count, {nullptr, buffer, 0}, rules.forced);
        }
    });
}

struct TexturedTriangle {
    int u[3], v[3];
    u32 colours[3]; // 24-bit, of the shaded kind
    TextureSource texture;
    bool raw;
};

// Attributes: u, v, then red, green, blue when shaded, then u * w, v * w, w when in perspective.
template <bool Shaded, bool Perspective> struct TexturedKind {
    // Without shading DEPTH falls on the same index as COLOUR, so colour() is for shaded rows
    // only. Shaded with perspective makes 5 + 3 = 8.
    enum { COLOUR = 2, DEPTH = Shaded ? 5 : 2, ATTRIBUTES = DEPTH + (Perspective ? 3 : 0) };
    typedef Slopes<ATTRIBUTES> Row;

    static void position(const Row& row, float fraction, float* u, float* v) {
        *u = row.at(0, fraction);
        *v = row.at(1, fraction);
        if constexpr (Perspective) {
            // u * w and w run evenly across the screen, u itself doesn't. Halfway between u = 0, w
            // = 1 and u = 100, w = 0.5 this gives 25 / 0.75 = 33.3 instead of 50. When w is too
            // small or NaN, the evenly run u and v stay.
            const float w = row.at(DEPTH + 2, fraction);
            const bool usable = w > 1e-12f;
            *u = usable ? row.at(DEPTH, fraction) / w : *u;
            *v = usable ? row.at(DEPTH + 1, fraction) / w : *v;
        }
    }
    static u16 colour(const Row& row, float fraction) {
        // The sum is truncated as a whole, unlike in shaded_colour: 31 falling to 0 is 15 halfway.
        return packed_colour((int)row.at(COLOUR, fraction), (int)row.at(COLOUR + 1, fraction),
                             (int)row.at(COLOUR + 2, fraction));
    }
    static void corners(const TexturedTriangle& t, const int (&x)[3], const int (&y)[3],
                        Corner<ATTRIBUTES> (&corners)[3]) {
        // sw_depth_w is in the order the corners were passed in, so this must run before
        // walk_triangle sorts them.
        for (int i = 0; i < 3; i++) {
            corners[i] = {x[i], y[i], {(float)t.u[i], (float)t.v[i]}};
            // Keeps the upper five bits of each byte: 0x80 becomes 16, 0xFF becomes 31.
            for (int part = 0; Shaded && part < 3; part++)
                corners[i].a[COLOUR + part] = (float)(t.colours[i] >> (8 * part + 3) & 31);
            if constexpr (Perspective) {
                corners[i].a[DEPTH] = (float)t.u[i] * sw_depth_w[i];
                corners[i].a[DEPTH + 1] = (float)t.v[i] * sw_depth_w[i];
                corners[i].a[DEPTH + 2] = sw_depth_w[i];
            }
        }
    }
};

// Could the triangle draw over its own texture? Then every texel must be read after the pixel before it.
bool draws_over_texture(const TexturedTriangle& t, const int (&x)[3], const int (&y)[3]) {
    // Only bounding boxes are compared, so a yes may be wrong; it merely selects the
    // pixel-by-pixel loop.
    const auto [u0, u1] = std::minmax({t.u[0], t.u[1], t.u[2]});
    const auto [v0, v1] = std::minmax({t.v[0], t.v[1], t.v[2]});
    const auto [x0, x1] = std::minmax({x[0], x[1], x[2]});
    const auto [y0, y1] = std::minmax({y[0], y[1], y[2]});
    // Rounding may reach one texel further.
    return sw_texture_meets(t.texture, std::max(u0 - 1, 0), std::min(u1 + 1, 255), std::max(v0 - 1, 0),
                            std::min(v1 + 1, 255), std::max(x0, sw_area_x1), std::max(y0, sw_area_y1),
                            std::min(x1, sw_area_x2), std::min(y1, sw_area_y2));
}

// Colours the rows of one textured triangle on one surface.
template <bool Shaded, bool Perspective> struct TexturedPainter {
    typedef TexturedKind<Shaded, Perspective> Kind;
    typedef typename Kind::Row Row;

    const SwSurface& surface;
    const TexturedTriangle& t;
    const PixelRules rules = {};
    const PreparedTexture texture{t.texture};
    // write takes kind and rules, and members are initialised in the order of declaration, so both
    // must stay above it.
    const RowKind kind = t.raw ? ROW_TEXELS : Shaded ? ROW_TEXELS_COLOURS : ROW_TEXELS_FLAT;
    const RowWriter write = row_writer(kind, rules);
    const u16 modulation = (u16)(sw_tex_r | sw_tex_g << 5 | sw_tex_b << 10);
    const float filter_offset = sw_filter_offset(surface.scale);

    void one_by_one(const Span& span, const Row& row) const {
        const auto& [texpage, clut_x, clut_y] = t.texture;
        for (i32 x = span.from; x < span.to; x++) {
            const float fraction = span.fraction(x);
            float u, v;
            Kind::position(row, fraction, &u, &v);
            const u16 texel =
                sw_texture_filter
                    ? sw_fetch_texel_filtered(texpage, clut_x, clut_y, u + filter_offset, v + filter_offset)
                    : sw_fetch_texel((int)u & 255, (int)v & 255, texpage, clut_x, clut_y);
            u32 colour = modulation;
            if constexpr (Shaded) colour = Kind::colour(row, fraction);
            put_texel(surface.row(span.y) + x, texel, t.raw ? RAW_TEXEL : colour, rules);
        }
    }

    void fetch(const Span& span, const Row& row, i32 from, i32 count, u16* texels) const {
        float u[ROW_CHUNK], v[ROW_CHUNK];
        for (i32 i = 0; i < count; i++) Kind::position(row, span.fraction(from + i), &u[i], &v[i]);
        if (sw_texture_filter) {
            for (i32 i = 0; i < count; i++) u[i] += filter_offset, v[i] += filter_offset;
            return texture.fetch_filtered(u, v, texels, count);
        }
        u8 columns[ROW_CHUNK], rows[ROW_CHUNK];
        for (i32 i = 0; i < count; i++) {
            // Going through int makes coordinates wrap as & 255 does in one_by_one: 256.5 becomes
            // 256, then 0. Casting a float beyond the range of u8 straight to u8 would be
            // undefined.
            columns[i] = texture.column((u8)(int)u[i]);
            rows[i] = texture.row((u8)(int)v[i]);
        }
        texture.fetch(columns, rows, texels, count);
    }

    void in_rows(const Span& span, const Row& slopes) const {
        const Row row = slopes; // a copy that no store can change
        for (i32 from = span.from; from < span.to; from += ROW_CHUNK) {
            const i32 count = std::min<i32>(span.to - from, ROW_CHUNK);
            u16 texels[ROW_CHUNK], colours[ROW_CHUNK];
            // Reads the whole chunk before one of its pixels is stored, hence not for triangles
            // over their own texture.
            fetch(span, row, from, count, texels);
            if constexpr (Shaded)
                for (i32 i = 0; i < count; i++) colours[i] = Kind::colour(row, span.fraction(from + i));
            write(surface.row(span.y) + from, count, {texels, colours, modulation}, rules.forced);
        }
    }
};

template <bool Shaded, bool Perspective>
void raster_textured(const SwSurface& surface, const int (&x)[3], const int (&y)[3],
                     const TexturedTriangle& t) {
    typedef TexturedPainter<Shaded, Perspective> Painter;
    const Painter painter{surface, t};
    // Only on VRAM do x and y share the texture's units; elsewhere they are scaled or shifted.
    const bool one_by_one = sw_plain_loops || (surface.pixels == sw_vram && draws_over_texture(t, x, y));
    Corner<Painter::Kind::ATTRIBUTES> corners[3];
    Painter::Kind::corners(t, x, y, corners);
    walk_triangle<false>(surface, corners, [&](const Span& span, const typename Painter::Row& row) {
        if (one_by_one)
            painter.one_by_one(span, row);
        else
            painter.in_rows(span, row);
    });
}

template <bool Shaded> void draw_textured(const int (&x)[3], const int (&y)[3], const TexturedTriangle& t) {
    // Twice the area is 0: for (0,0), (4,2), (8,4) both products are 16. No surface gets anything
    // then, even if the precise corners would span an area.
    const bool collinear = (i64)(x[1] - x[0]) * (y[2] - y[0]) == (i64)(x[2] - x[0]) * (y[1] - y[0]);
    if (collinear) {
        // draw_on_surfaces isn't reached, so its reset is done here; otherwise the next triangle
        // would take over these precise places and depths.
        sw_precise_valid = sw_depth_valid = 0;
        return;
    }
    if (sw_texture_filter) sw_triangle_uv_limits(x, y, t.u, t.v);
    draw_on_surfaces(x, y, [&](const SwSurface& surface, const int(&at)[3], const int(&rows)[3]) {
        if (sw_depth_valid)
            raster_textured<Shaded, true>(surface, at, rows, t);
        else
            raster_textured<Shaded, false>(surface, at, rows, t);
    });
}

} // namespace

void sw_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 colour) {
    draw_on_surfaces({x0, x1, x2}, {y0, y1, y2}, [&](const SwSurface& surface, const auto& x, const auto& y) {
        sw_raster_flat_triangle(surface, x, y, colour);
    });
}

void sw_draw_shaded_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    draw_on_surfaces({x0, x1, x2}, {y0, y1, y2}, [&](const SwSurface& surface, const auto& x, const auto& y) {
        sw_raster_shaded_triangle(surface, x, y, {c0, c1, c2});
    });
}

void sw_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2,
                               int u2, int v2, int clut_x, int clut_y, u32 texpage) {
    // The corner colours stay empty: the one colour comes from sw_tex_r, sw_tex_g and sw_tex_b
    // when a painter is made.
    draw_textured<false>(
        {x0, x1, x2}, {y0, y1, y2},
        {{u0, u1, u2}, {v0, v1, v2}, {}, {texpage, (u32)clut_x, (u32)clut_y}, sw_raw_texture != 0});
}

void sw_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1,
                                      u32 c1, int x2, int y2, int u2, int v2, u32 c2, int clut_x, int clut_y,
                                      u32 texpage, int raw) {
    draw_textured<true>(
        {x0, x1, x2}, {y0, y1, y2},
        {{u0, u1, u2}, {v0, v1, v2}, {c0, c1, c2}, {texpage, (u32)clut_x, (u32)clut_y}, raw != 0});
}

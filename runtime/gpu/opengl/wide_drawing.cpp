#include "gpu/opengl/wide_drawing.h"

#include "gpu/opengl/opengl.h"
#include "gpu/opengl/primitives.h"
#include "gpu/opengl/wide_surfaces.h"
#include "gpu/software/backend.h"

#include <algorithm>

int gl_wide_drawing_active() {
    return gl_ready && gl_wide_target && !gl_sw_authority_24bit && !gl_dual_raster;
}

enum { CORNERS_MAX = 8 }; // of a triangle that five planes have cut

struct Polygon {
    PreciseVertex corners[CORNERS_MAX];
    i32 count;
};

static PreciseVertex between(const PreciseVertex& a, const PreciseVertex& b, double t) {
    const auto mix = [t](double from, double to) { return from + (to - from) * t; };
    return {mix(a.xw, b.xw), mix(a.yw, b.yw), mix(a.w, b.w), mix(a.u, b.u),
            mix(a.v, b.v),   mix(a.r, b.r),   mix(a.g, b.g), mix(a.b, b.b)};
}

// A plane is where x * xw + y * yw + w * w + offset is 0; behind it that is negative.
struct Plane {
    double x, y, w, offset;
    double distance(const PreciseVertex& v) const { return x * v.xw + y * v.yw + w * v.w + offset; }
};

static Polygon cut(const Polygon& polygon, const Plane& plane) {
    Polygon rest{{}, 0};
    for (i32 i = 0; i < polygon.count; i++) {
        const PreciseVertex &from = polygon.corners[i ? i - 1 : polygon.count - 1], &to = polygon.corners[i];
        const double before = plane.distance(from), now = plane.distance(to);
        if ((before < 0) != (now < 0) && rest.count < CORNERS_MAX)
            rest.corners[rest.count++] = between(from, to, before / (before - now));
        if (now >= 0 && rest.count < CORNERS_MAX) rest.corners[rest.count++] = to;
    }
    return rest;
}

void gl_draw_precise_triangle(const PreciseVertex vertices[3], u32 texpage, u32 clut_x, u32 clut_y, int raw,
                              int semi_mode, int perspective) {
    if (!gl_wide_drawing_active()) return;
    const i32 surface_left = gl_wide_target->first_column,
              surface_right = surface_left + gl_wide_target->columns;
    const double left = std::min(sw_area_x1, surface_left) - 1,
                 right = std::max(sw_area_x2 + 1, surface_right) + 1;
    const double top = sw_area_y1 - 1, bottom = sw_area_y2 + 1;
    Polygon polygon = {{vertices[0], vertices[1], vertices[2]}, 3};
    for (const Plane& plane :
         {Plane{0, 0, 1, -1}, {1, 0, -left, 0}, {-1, 0, right, 0}, {0, 1, -top, 0}, {0, -1, bottom, 0}})
        polygon = cut(polygon, plane);

    const auto [u0, u1] = std::minmax({vertices[0].u, vertices[1].u, vertices[2].u});
    const auto [v0, v1] = std::minmax({vertices[0].v, vertices[1].v, vertices[2].v});
    const u8 limits[4] = {(u8)u0, (u8)v0, (u8)u1, (u8)v1};
    sw_set_semi_transparency(semi_mode >= 0, std::max(semi_mode, 0));
    for (i32 i = 2; i < polygon.count; i++) {
        const PreciseVertex triangle[3] = {polygon.corners[0], polygon.corners[i - 1], polygon.corners[i]};
        gl_emit_precise_triangle(triangle, limits, clut_x, clut_y, texpage, raw != 0, perspective != 0);
    }
}

#include "base/crosshair.h"

#include <algorithm>
#include <cmath>

static struct Crosshair {
    bool shown;
    float x, y;
    bool operator==(const Crosshair&) const = default;
} crosshairs[2], drawn[2];

void crosshair_set(u32 port, int enabled, float x, float y) {
    if (port < 2) crosshairs[port] = {enabled != 0, x, y};
}

bool crosshair_has_moved() { return crosshairs[0] != drawn[0] || crosshairs[1] != drawn[1]; }

int crosshair_get(u32 port, float* x, float* y) {
    if (port >= 2 || !crosshairs[port].shown) return 0;
    *x = crosshairs[port].x, *y = crosshairs[port].y;
    return 1;
}

u32 crosshair_style, crosshair_size = 1;

void crosshair_style_set(u32 style, u32 size) {
    crosshair_style = style <= 2 ? style : 0;
    crosshair_size = size <= 2 ? size : 1;
}

void crosshair_style_get(u32* style, u32* size) { *style = crosshair_style, *size = crosshair_size; }

typedef std::function<void(const CrosshairArea& area)> Fill;

// A gap in the middle shows what is aimed at.
static void draw_cross(i32 x, i32 y, i32 unit, i32 arm, u32 colour, const Fill& fill) {
    const i32 gap = unit, length = unit * arm, half = unit / 2;
    const auto draw_arms = [&](i32 border, u32 shade) {
        const i32 thick = unit + 2 * border, run = length + 2 * border;
        fill({x - half - gap - length - border, y - half - border, run, thick, shade});
        fill({x - half + unit + gap - border, y - half - border, run, thick, shade});
        fill({x - half - border, y - half - gap - length - border, thick, run, shade});
        fill({x - half - border, y - half + unit + gap - border, thick, run, shade});
    };
    draw_arms(unit, 0xFF000000);
    draw_arms(0, colour);
}

// Row by row from the circle's equation; an inner radius leaves a ring.
static void draw_circle(i32 x, i32 y, i32 radius, i32 inner, u32 colour, const Fill& fill) {
    for (i32 row = -radius; row <= radius; row++) {
        const i32 half = (i32)std::sqrt((float)(radius * radius - row * row));
        const i32 hole = std::abs(row) < inner ? (i32)std::sqrt((float)(inner * inner - row * row)) : 0;
        if (!hole) {
            fill({x - half, y + row, 2 * half + 1, 1, colour});
            continue;
        }
        fill({x - half, y + row, half - hole + 1, 1, colour});
        fill({x + hole, y + row, half - hole + 1, 1, colour});
    }
}

void crosshair_draw(i32 picture_x, i32 picture_y, i32 picture_width, i32 picture_height, const Fill& fill) {
    constexpr u32 colours[2] = {0xFFFF3333, 0xFF40FF73};
    const i32 unit = std::max(1, picture_height / 240), arm = 2 + (i32)crosshair_size;
    for (u32 port = 0; port < 2; port++) {
        float u, v;
        drawn[port] = crosshairs[port];
        if (!crosshair_get(port, &u, &v)) continue;
        const i32 x = picture_x + (i32)(u * (float)picture_width),
                  y = picture_y + (i32)(v * (float)picture_height);
        if (crosshair_style == 0) draw_cross(x, y, unit, 2 * arm, colours[port], fill);
        if (crosshair_style == 1) draw_circle(x, y, unit * arm, 0, colours[port], fill);
        if (crosshair_style == 2)
            draw_circle(x, y, unit * arm * 2, unit * arm * 2 - unit, colours[port], fill);
    }
}

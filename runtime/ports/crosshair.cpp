#include "ports/crosshair.h"

static struct {
    bool shown;
    float x, y;
} crosshairs[2];

void crosshair_set(u32 port, int enabled, float x, float y) {
    if (port < 2) crosshairs[port] = {enabled != 0, x, y};
}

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

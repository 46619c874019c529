// Which texels a primitive uses: what both renderers clamp their filters to.
#pragma once

#include "base/types.h"

// How a texture coordinate runs over a triangle.
struct TexelGradient {
    i64 along_x, along_y, area; // texels a pixel, times the area

    TexelGradient(const int a[3], const int x[3], const int y[3])
        : along_x((i64)a[0] * (y[1] - y[2]) + (i64)a[1] * (y[2] - y[0]) + (i64)a[2] * (y[0] - y[1])),
          along_y((i64)a[0] * (x[2] - x[1]) + (i64)a[1] * (x[0] - x[2]) + (i64)a[2] * (x[1] - x[0])),
          area((i64)(x[1] - x[0]) * (y[2] - y[0]) - (i64)(x[2] - x[0]) * (y[1] - y[0])) {}

    // 1 or -1 for a coordinate that varies along one screen axis only: it stops short of its far end.
    int direction() const {
        const i64 gradient = !area || (along_x && along_y) ? 0 : along_x + along_y;
        const int sign = (gradient > 0) - (gradient < 0);
        return area < 0 ? -sign : sign;
    }
};

struct TexelRange {
    i32 lowest, highest;
};

inline TexelRange texel_range(int lowest, int highest, int direction) {
    if (lowest < highest && direction > 0) highest--;
    if (lowest < highest && direction < 0) lowest++;
    if ((lowest ^ highest) & ~255) return {0, 255}; // it wraps: nothing to clamp to
    return {lowest & 255, highest & 255};
}

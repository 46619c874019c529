// Light-gun crosshairs, one per port: the front end moves them, the presenter draws them.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// Positions are fractions of the presented picture.
void crosshair_set(u32 port, int enabled, float x, float y);
int crosshair_get(u32 port, float* x, float* y); // 0 = none shown, outputs untouched

extern u32 crosshair_style;                    // 0 cross, 1 disc, 2 ring
extern u32 crosshair_size;                     // 0 to 2
void crosshair_style_set(u32 style, u32 size); // unknown values become style 0, size 1
void crosshair_style_get(u32* style, u32* size);

C_LINKAGE_END

#ifdef __cplusplus
#include <functional>

struct CrosshairArea {
    i32 x, y, width, height; // on the output
    u32 colour;              // 0xAARRGGBB
};
// The shapes of both ports as filled areas, for a picture shown at that place; `fill` draws one.
void crosshair_draw(i32 picture_x, i32 picture_y, i32 picture_width, i32 picture_height,
                    const std::function<void(const CrosshairArea& area)>& fill);
bool crosshair_has_moved(); // since it was drawn
#endif

// Light-gun crosshairs, one per port: the front end moves them, the presentation draws them.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// Positions are fractions of the presented picture.
void crosshair_set(u32 port, int enabled, float x, float y);
int crosshair_get(u32 port, float* x, float* y); // 0 = none shown, outputs untouched

extern u32 crosshair_style;                    // 0 to 2
extern u32 crosshair_size;                     // 0 to 2
void crosshair_style_set(u32 style, u32 size); // unknown values become style 0, size 1
void crosshair_style_get(u32* style, u32* size);

C_LINKAGE_END

/*
 * Measures the stick's length across both axes, rescales it beyond the dead zone, and applies one
 * factor to x and y before each becomes a byte.
 */
#include "ports/stick_scaling.h"
#include <algorithm>
#include <cmath>

static u8 pad_byte(double deflection) {
    const i32 nearest = std::clamp((i32)std::round(deflection), -32768, 32767);
    // 32767 gives 127 + 128 = 255, 0 gives 0x80 and -32768 gives 0.
    return (u8)((nearest >> 8) + 0x80);
}

void analog_radial_scale(i32 x, i32 y, i32 dead_zone, i32 floor, u8* out_x, u8* out_y) {
    const double full = 32767, edge = std::clamp(dead_zone, 0, 32767), least = std::clamp(floor, 0, 32767);
    const double deflection = std::hypot(x, y);
    *out_x = *out_y = 0x80;
    // Also rules out both divisions by zero below: a full-width dead zone and a stick at rest.
    if (edge == full || edge >= deflection) return;
    const double travel = (std::min(full, deflection) - edge) / (full - edge);
    const double scale = ((full - least) * travel + least) / deflection;
    *out_x = pad_byte(x * scale);
    *out_y = pad_byte(y * scale);
}

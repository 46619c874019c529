// Host sticks to the analog bytes of a guest pad.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// Round dead zone: keeps the stick's direction, and its deflection runs from `floor` at the zone's edge to
// full. Stick, dead zone and floor in host units (32767 = full), outputs 0x80 at rest.
void analog_radial_scale(i32 x, i32 y, i32 dead_zone, i32 floor, u8* out_x, u8* out_y);

C_LINKAGE_END

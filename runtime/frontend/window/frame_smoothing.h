// Two ways to mix a frame with the one before, for the software presenter.
#pragma once

#include "base/types.h"

#include <cstddef>

// The game draws 30 pictures a second and each is shown twice: with this on, the first showing of a new one
// is half the old one. Frames that aren't eligible (`apply` off) make it forget.
extern bool smooth_60;
void smooth_60fps_frame(u32* pixels, i32 width, i32 height, bool apply);

void blend_with_previous_frame(u32* pixels, size_t count); // PSX_FRAME_BLEND=1: every frame
bool frames_are_mixed();                                   // one of the two is on

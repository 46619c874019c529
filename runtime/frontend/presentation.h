// The last step of a frame: reads the displayed part of VRAM and shows it in the window.
#pragma once

#include "base/types.h"

extern bool renderer_vsync_given_up; // its swaps blocked for too long

bool open_software_presenter();
void close_software_presenter();

void present_frame();

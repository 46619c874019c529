// Every video choice of the run, merged from the game description, the settings, the environment and the
// command line; then the renderer and its scale.
#pragma once

#include "base/types.h"

struct Startup;

struct VideoChoices {
    i32 renderer_requested = 1;        // RendererChoice
    i32 internal_scale = 1;            // what was asked for, then what the renderer does
    i32 internal_resolution_lines = 0; // as in RuntimeConfig; 0 = by scale
    i32 reference_lines = 240;         // picture height at scale 1
    i32 texture_filter = 0;            // 0 nearest, 1 bilinear
    bool antialiasing = true;          // smooth scaling to the window
    i32 vsync_setting = 1;             // 1 on, 0 off, -1 adaptive
    i32 crt_filter = 0;                // 0 raw, 1 crt, 2 composite, 3 trinitron
    i32 window_width = 0;              // 0 = by the display's height
    i32 window_mode_setting = 0;       // WindowMode
    i32 monitor = 0;                   // which display, from 0
    i32 depth24_trailing_margin = 8;   // columns at the right of a 24-bit picture that stay black
};
extern VideoChoices video;

void configure_video(const Startup& startup);

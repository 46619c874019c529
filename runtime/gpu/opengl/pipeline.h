// What the files of this folder share about the machine that they draw on.
#pragma once

#include "gpu/opengl/opengl.h"

extern GlHost gl_host;
extern i32 gl_max_texture_dim; // 0 = unknown
extern u64 gl_vram_budget;     // bytes; 0 = none
u64 gl_parse_budget(const char* mebibytes);

// What was asked of the graphics card and what it could give: tells why a picture is coarser than was wished.
struct GlPipelineStats {
    i32 requested_scale, scale, largest_scale; // the last: of those that could be asked for
    i32 texture_limit, clamp_reasons, retries; // retries: scales at which the driver refused a surface
    u64 budget_mib;
    i32 vram_scale, vram_width, vram_height;
    i32 window_width, window_height; // the host's, in pixels
    bool hires_window;
    i32 tile_x, tile_columns, tile_width, tile_height; // the surface of the displayed columns; in pixels
    u32 tiles_created, tiles;
    u64 tiles_mib;
};
int gl_pipeline_stats(GlPipelineStats* out); // gl_ready; without it there is no surface yet

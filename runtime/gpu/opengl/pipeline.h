// What the files of this folder share about the machine that they draw on.
#pragma once

#include "gpu/opengl/opengl.h"

extern GlHost gl_host;
extern i32 gl_max_texture_dim; // 0 = unknown
extern u64 gl_vram_budget;     // bytes; 0 = none
u64 gl_parse_budget(const char* mebibytes);

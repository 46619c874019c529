// A texture that pictures are drawn into on their way to the window.
#pragma once

#include "gpu/opengl/functions.h"

#include "base/types.h"

struct GlTarget {
    GLuint texture, framebuffer;
    i32 width, height;
};

// Makes it that size; what it held is lost when the size changes. False when the driver refuses.
bool gl_size_target(GlTarget& target, i32 width, i32 height);
void gl_delete_target(GlTarget& target);

// Two ways to enlarge the finished picture with sharper edges than plain filtering gives. Both
// need OpenGL 4.3.
#pragma once

#include "gpu/opengl/functions.h"

#include "base/types.h"

enum GlUpscaler { UPSCALER_EDGES = 1, UPSCALER_DIRECTIONS = 2 }; // 1 and 2 of the settings

int gl_init_upscalers(); // 1 = available; looks once
void gl_delete_upscalers();

// The texture that the picture is drawn into first; 0 when there is none to be had.
GLuint gl_upscaler_input(i32 width, i32 height, GLuint* framebuffer);
// Answers a texture of the output's size that holds the result, or 0: then the picture is scaled plainly.
GLuint gl_run_upscaler(i32 kind, i32 input_width, i32 input_height, i32 output_width, i32 output_height,
                       float sharpness);

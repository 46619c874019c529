// The shader that brings a picture into the window: filters, edge smoothing,
// sharpening, scanlines, brightness.
#pragma once

#include "gpu/opengl/functions.h"

enum GlPictureFilter { FILTER_PLAIN, FILTER_SHARP_BILINEAR, FILTER_BICUBIC, FILTER_AREA };

struct GlPicture {
    float uv[4];           // left, top, right, bottom
    float bounds[4];       // what samples may touch: lowest u and v, highest u and v
    float texture_size[2]; // texels
    float scale[2];        // window pixels a texel
    GlPictureFilter filter;
    float gamma;      // 1 = unchanged
    bool transparent; // by its alpha
    bool fxaa;
    float sharpen;
    float scanlines, lines, line_height; // strength (0 = none), how many there are, window pixels each
    bool television;                     // from VRAM: in the colours of gl_set_television_colours
};

bool gl_build_present_program();
void gl_delete_present_program();
void gl_set_television_colours(const struct CrtColorTable* table); // null = the plain ones
void gl_draw_picture(GLuint texture, const GlPicture& picture);    // over the whole view, blending off

// The shader programs that draw into VRAM's copies on the graphics card.
#pragma once

#include "gpu/opengl/functions.h"

#include "base/types.h"

// 0 when it doesn't build; the driver's words are printed then.
GLuint gl_build_program(const char* vertex_source, const char* fragment_source);
GLuint gl_build_compute_program(const char* source); // needs OpenGL 4.3

// Which fragments a pass keeps, by the mask bit of the texel or pixel they come from.
enum GlTexels { ALL_TEXELS, UNMASKED_TEXELS, MASKED_TEXELS };

// Polygons, rectangles and lines, textured or not.
struct DrawProgram {
    GLuint program;
    GLint place; // what is added to a VRAM position, and 2 over the target's size in VRAM pixels
    GLint texels;
    GLint shift;    // from a fragment's coordinates to where filters sample
    GLint palettes; // the unit that they are read from: UNIT_WORDS, like the texture
};
// Fills the clipped part of a surface from the 16-bit words of VRAM.
struct UploadProgram {
    GLuint program;
    GLint scale, first_column;
};
// Copies pixels of a texture, `offset` pixels away from the fragment's place.
struct CopyProgram {
    GLuint program;
    GLint offset, texels, set_mask;
};
// A surface back to 16-bit words.
struct PackProgram {
    GLuint program;
    GLint scale;
};

struct GlPrograms {
    DrawProgram draw[3]; // by texture filter: nearest, bilinear, stable
    UploadProgram upload;
    CopyProgram copy;
    PackProgram pack;
    GLuint stencil; // marks the pixels whose mask bit is set
};
extern GlPrograms gl_programs;

bool gl_build_programs();
void gl_delete_programs();

// What the programs read from, by texture unit.
enum GlUnit { UNIT_WORDS, UNIT_SURFACE, UNIT_PICTURE, UNIT_EXTRA, UNIT_COLOURS };

// A triangle that covers the whole target, for three vertices without attributes.
extern const char* const full_screen_vertex_source;

// Pictures of VRAM on the graphics card, each at a scale of its own. Alpha holds a pixel's mask bit; where
// the mask check needs it, bit 0 of the stencil mirrors it.
#pragma once

#include "gpu/opengl/state.h"

struct GlSurface {
    i32 first_column, columns; // of VRAM, all 512 rows
    i32 scale;
    GLuint texture, framebuffer;
    GLuint depth_stencil, stencil_framebuffer; // the second one lets the stencil be drawn from the texture

    void draw_to() const { gl_draw_to(framebuffer, {0, 0, columns * scale, 512 * scale}); }
    // The part of a VRAM rectangle that lies on the surface, in its pixels. May be empty.
    GlRect place(i32 x, i32 y, i32 w, i32 h) const;
};

// All of VRAM.
extern GlSurface gl_vram_surface;

// False when the driver refuses, with everything deleted again.
bool gl_create_surface(GlSurface& surface, i32 first_column, i32 columns, i32 scale);
void gl_delete_surface(GlSurface& surface);

GLuint gl_create_texture(u32 unit, GLenum filter); // clamped at its edges; stays bound to the unit
bool gl_framebuffer_complete();                    // the bound one; says so when it isn't
void gl_drain_errors();

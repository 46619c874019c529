// What is bound in OpenGL. Everything of this folder binds through here, and only what changes reaches the
// driver: between two batches that is often nothing.
#pragma once

#include "gpu/opengl/functions.h"

#include "base/types.h"

struct GlRect {
    i32 x, y, w, h; // pixels of the target, from its first row
    bool operator==(const GlRect&) const = default;
};

// Mesa's software driver copies from a surface that has been sampled without waiting for what was drawn
// there.
extern bool gl_reads_early;

void gl_unbind_everything(); // before what was bound is deleted

void gl_draw_to(GLuint framebuffer, const GlRect& view); // 0 = the window
void gl_read_from(GLuint framebuffer);                   // when all that is to be read has been drawn
void gl_clip(const GlRect& rect);
void gl_clip_nothing();
void gl_use_program(GLuint program);
void gl_use_vertices(GLuint array);
void gl_use_texture(u32 unit, GLuint texture); // and what is said about textures from now on means this one
void gl_delete_texture(GLuint texture);        // the driver may give its name to the next one
void gl_draw_everywhere(); // a triangle over the whole target, for programs without attributes

// The console's blends: source plus or minus destination times the second colour's alpha; alpha is replaced.
// The last one is by the source's alpha.
enum GlBlend { NO_BLEND, BLEND_SUM, BLEND_DIFFERENCE, BLEND_OVER };
void gl_set_blend(GlBlend blend);

// Bit 0 of the stencil tells which pixels are protected. Drawing may respect it and protect what it writes.
enum GlStencil { NO_STENCIL, STENCIL_RESPECT, STENCIL_RESPECT_AND_PROTECT, STENCIL_PROTECT };
void gl_set_stencil(GlStencil stencil);

/*
 * Creates, clears and deletes the scaled pictures of VRAM, and turns rectangles of VRAM into
 * pixels of one. A surface has one texture and one depth-stencil buffer, shared by two
 * framebuffers: one draws colour and stencil, the other the stencil alone. Creation checks for
 * errors after allocating, after attaching and after clearing, and a failure goes through
 * gl_delete_surface, which leaves an all-zero struct.
 */
#include "gpu/opengl/surfaces.h"

#include "gpu/gpu.h"
#include "gpu/opengl/programs.h"

#include <algorithm>
#include <cstdio>

GlSurface gl_vram_surface;

// Columns are cut to the surface, rows are not. With first_column 320, 256 columns and scale 2,
// place(300, 10, 40, 8) keeps columns 0 to 19 and gives {0, 20, 40, 16}. A rectangle beside the
// surface gets width 0.
GlRect GlSurface::place(i32 x, i32 y, i32 w, i32 h) const {
    const i32 left = std::max(x - first_column, 0), right = std::min(x + w - first_column, columns);
    return {left * scale, y * scale, std::max(right - left, 0) * scale, std::max(h, 0) * scale};
}

void gl_drain_errors() {
    // Bounded, as a driver may go on reporting errors without end, for instance when the context
    // is lost.
    for (int i = 0; i < 100 && gl.GetError() != GL_NO_ERROR; i++) {
    }
}

GLuint gl_create_texture(u32 unit, GLenum filter) {
    GLuint texture = 0;
    gl.GenTextures(1, &texture);
    gl_use_texture(unit, texture);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, (GLint)filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, (GLint)filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return texture;
}

bool gl_framebuffer_complete() {
    const GLenum status = gl.CheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status != GL_FRAMEBUFFER_COMPLETE) printf("vantrel: GL FBO incomplete (0x%X)\n", status);
    return status == GL_FRAMEBUFFER_COMPLETE;
}

bool gl_create_surface(GlSurface& surface, i32 first_column, i32 columns, i32 scale) {
    surface = {first_column, columns, scale, 0, 0, 0, 0};
    const i32 width = columns * scale, height = VRAM_HEIGHT * scale;
    // Errors left from earlier calls would otherwise count as a failed allocation below.
    gl_drain_errors();
    surface.texture = gl_create_texture(UNIT_SURFACE, GL_NEAREST);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    gl.GenRenderbuffers(1, &surface.depth_stencil);
    gl.BindRenderbuffer(GL_RENDERBUFFER, surface.depth_stencil);
    gl.RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
    if (gl.GetError() != GL_NO_ERROR) return gl_delete_surface(surface), false;

    // Without a colour attachment, this framebuffer can be drawn to while the surface's own
    // texture is sampled.
    gl.GenFramebuffers(1, &surface.stencil_framebuffer);
    gl_draw_to(surface.stencil_framebuffer, {0, 0, width, height});
    gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                               surface.depth_stencil);
    const GLenum none = GL_NONE;
    gl.DrawBuffers(1, &none);
    gl_read_from(surface.stencil_framebuffer);
    gl.ReadBuffer(GL_NONE);
    bool complete = gl_framebuffer_complete();

    gl.GenFramebuffers(1, &surface.framebuffer);
    gl_draw_to(surface.framebuffer, {0, 0, width, height});
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, surface.texture, 0);
    gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                               surface.depth_stencil);
    complete = complete && gl_framebuffer_complete();
    if (complete) {
        // gl.Clear obeys the scissor rectangle, so one left from before would keep part of the
        // surface uncleared.
        gl_clip_nothing();
        gl.ClearColor(0, 0, 0, 0);
        gl.Clear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        complete = gl.GetError() == GL_NO_ERROR;
    }
    if (!complete) gl_delete_surface(surface);
    return complete;
}

void gl_delete_surface(GlSurface& surface) {
    gl_draw_to(0, {});
    gl_read_from(0);
    gl.DeleteFramebuffers(1, &surface.framebuffer);
    gl.DeleteFramebuffers(1, &surface.stencil_framebuffer);
    gl.DeleteRenderbuffers(1, &surface.depth_stencil);
    gl_delete_texture(surface.texture);
    surface = {};
}

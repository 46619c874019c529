#include "gpu/opengl/state.h"

static constexpr u32 UNITS = 5;

static struct {
    GLuint framebuffer, read_framebuffer, program, vertices, textures[UNITS];
    u32 unit;
    GlRect view, clip;
    bool clipped;
    GlBlend blend;
    GlStencil stencil;
} bound;
static GLuint no_attributes;
bool gl_reads_early;

void gl_unbind_everything() {
    gl_draw_to(0, {});
    gl_read_from(0);
    gl_clip_nothing();
    gl_use_program(0);
    gl_use_vertices(0);
    for (u32 unit = 0; unit < UNITS; unit++) gl_use_texture(unit, 0);
    gl_set_blend(NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl.DeleteVertexArrays(1, &no_attributes);
    no_attributes = 0;
}

void gl_draw_to(GLuint framebuffer, const GlRect& view) {
    if (bound.framebuffer != framebuffer) gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    if (bound.view != view) gl.Viewport(view.x, view.y, view.w, view.h);
    bound.framebuffer = framebuffer;
    bound.view = view;
}

void gl_read_from(GLuint framebuffer) {
    if (gl_reads_early) gl.Finish();
    if (bound.read_framebuffer != framebuffer) gl.BindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    bound.read_framebuffer = framebuffer;
}

void gl_clip(const GlRect& rect) {
    if (!bound.clipped) gl.Enable(GL_SCISSOR_TEST);
    if (!bound.clipped || bound.clip != rect) gl.Scissor(rect.x, rect.y, rect.w, rect.h);
    bound.clipped = true;
    bound.clip = rect;
}

void gl_clip_nothing() {
    if (bound.clipped) gl.Disable(GL_SCISSOR_TEST);
    bound.clipped = false;
}

void gl_use_program(GLuint program) {
    if (bound.program != program) gl.UseProgram(program);
    bound.program = program;
}

void gl_use_vertices(GLuint array) {
    if (bound.vertices != array) gl.BindVertexArray(array);
    bound.vertices = array;
}

void gl_use_texture(u32 unit, GLuint texture) {
    if (bound.unit != unit) gl.ActiveTexture(GL_TEXTURE0 + unit);
    bound.unit = unit;
    if (bound.textures[unit] == texture) return;
    gl.BindTexture(GL_TEXTURE_2D, texture);
    bound.textures[unit] = texture;
}

void gl_delete_texture(GLuint texture) {
    for (GLuint& bound_texture : bound.textures)
        if (bound_texture == texture) bound_texture = 0; // as the driver does
    gl.DeleteTextures(1, &texture);
}

void gl_draw_everywhere() {
    if (!no_attributes) gl.GenVertexArrays(1, &no_attributes);
    gl_use_vertices(no_attributes);
    gl.DrawArrays(GL_TRIANGLES, 0, 3);
}

void gl_set_blend(GlBlend blend) {
    if (bound.blend == blend) return;
    if (blend == NO_BLEND)
        gl.Disable(GL_BLEND);
    else {
        if (bound.blend == NO_BLEND) gl.Enable(GL_BLEND);
        if (blend == BLEND_OVER)
            gl.BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ZERO);
        else
            gl.BlendFuncSeparate(GL_ONE, GL_SRC1_ALPHA, GL_ONE, GL_ZERO);
        gl.BlendEquationSeparate(blend == BLEND_DIFFERENCE ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD,
                                 GL_FUNC_ADD);
    }
    bound.blend = blend;
}

void gl_set_stencil(GlStencil stencil) {
    if (bound.stencil == stencil) return;
    if (stencil == NO_STENCIL)
        gl.Disable(GL_STENCIL_TEST);
    else {
        if (bound.stencil == NO_STENCIL) gl.Enable(GL_STENCIL_TEST);
        if (stencil == STENCIL_PROTECT)
            gl.StencilFunc(GL_ALWAYS, 1, 1);
        else
            gl.StencilFunc(GL_EQUAL, 0, 1);
        gl.StencilOp(GL_KEEP, GL_KEEP,
                     stencil == STENCIL_RESPECT   ? GL_KEEP
                     : stencil == STENCIL_PROTECT ? GL_REPLACE
                                                  : GL_INVERT);
    }
    bound.stencil = stencil;
}

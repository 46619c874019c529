#include "gpu/opengl/render_target.h"

#include "gpu/opengl/programs.h"
#include "gpu/opengl/surfaces.h"

bool gl_size_target(GlTarget& target, i32 width, i32 height) {
    if (target.width == width && target.height == height) return true;
    gl_delete_target(target);
    gl_drain_errors();
    target.texture = gl_create_texture(UNIT_PICTURE, GL_LINEAR);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    gl.GenFramebuffers(1, &target.framebuffer);
    gl_draw_to(target.framebuffer, {0, 0, width, height});
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, target.texture, 0);
    if (gl.GetError() != GL_NO_ERROR || !gl_framebuffer_complete()) return gl_delete_target(target), false;
    target.width = width, target.height = height;
    return true;
}

void gl_delete_target(GlTarget& target) {
    gl_draw_to(0, {});
    gl_read_from(0);
    gl.DeleteFramebuffers(1, &target.framebuffer);
    gl_delete_texture(target.texture);
    target = {};
}

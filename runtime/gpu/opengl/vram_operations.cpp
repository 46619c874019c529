#include "gpu/opengl/vram_operations.h"

#include "gpu/gpu.h"
#include "gpu/opengl/batch.h"
#include "gpu/opengl/hires_windows.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/pipeline.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/software/backend.h"

#include <algorithm>

// Calls work(x, y, w, h, column, row) for each piece of a rectangle that crosses no edge of VRAM; column and
// row say where in the rectangle it begins.
template <typename Work> static void for_pieces(i32 x, i32 y, i32 w, i32 h, Work work) {
    for (i32 row = 0; row < h;) {
        const i32 top = (y + row) & 511, rows = std::min(h - row, VRAM_HEIGHT - top);
        for (i32 column = 0; column < w;) {
            const i32 left = (x + column) & 1023, columns = std::min(w - column, VRAM_WIDTH - left);
            work(left, top, columns, rows, column, row);
            column += columns;
        }
        row += rows;
    }
}

void gl_fill_surfaces(i32 x, i32 y, i32 w, i32 h, u16 colour) {
    gl_sync_vram();
    const auto part = [=](i32 shift) { return (float)(colour >> shift & 31) * 8 / 255; };
    gl.ClearColor(part(0), part(5), part(10), colour & 0x8000 ? 1 : 0);
    for_pieces(x, y, std::min<i32>(w, VRAM_WIDTH), std::min<i32>(h, VRAM_HEIGHT),
               [](i32 left, i32 top, i32 columns, i32 rows, i32, i32) {
                   gl_for_surfaces([=](const GlSurface& surface) {
                       surface.draw_to();
                       gl_clip(surface.place(left, top, columns, rows));
                       gl.Clear(GL_COLOR_BUFFER_BIT);
                   });
                   const VramRect filled = {left, top, left + columns - 1, top + rows - 1};
                   gl_note_drawn(filled, false);
                   gl_log_vram_event(VRAM_FILLED, filled);
               });
}

// The rows being copied, at the scale of the surface that they go to.
static struct {
    GLuint texture, framebuffer;
    i32 width, height;
} scratch;

void gl_delete_copy_scratch() {
    gl.DeleteFramebuffers(1, &scratch.framebuffer);
    gl_delete_texture(scratch.texture);
    scratch = {};
}

static void size_scratch(i32 width, i32 height) {
    if (scratch.width >= width && scratch.height >= height) return;
    scratch.width = std::max(scratch.width, width);
    scratch.height = std::max(scratch.height, height);
    if (!scratch.texture) {
        scratch.texture = gl_create_texture(UNIT_SURFACE, GL_NEAREST);
        gl.GenFramebuffers(1, &scratch.framebuffer);
    }
    gl_use_texture(UNIT_SURFACE, scratch.texture);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, scratch.width, scratch.height, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                  nullptr);
    gl_draw_to(scratch.framebuffer, {0, 0, scratch.width, scratch.height});
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, scratch.texture, 0);
}

// How many columns of VRAM a texture can hold.
static i32 widest_piece(i32 scale, i32 w) {
    return gl_max_texture_dim ? std::clamp(gl_max_texture_dim / scale, 1, w) : w;
}

// Takes a piece of VRAM into the scratch texture at `scale`: from the whole, then sharper where a
// window has it.
static void take_piece(i32 scale, i32 x, i32 y, i32 w, i32 h, i32 column, i32 row) {
    gl_clip_nothing();
    const auto take = [=](const GlSurface& surface) {
        const i32 left = std::max(x, surface.first_column),
                  right = std::min(x + w, surface.first_column + surface.columns);
        if (left >= right) return;
        const i32 from = (left - surface.first_column) * surface.scale,
                  to = (right - surface.first_column) * surface.scale;
        const i32 at = (column + left - x) * scale, end = (column + right - x) * scale;
        gl_read_from(surface.framebuffer);
        gl.BlitFramebuffer(from, y * surface.scale, to, (y + h) * surface.scale, at, row * scale, end,
                           (row + h) * scale, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    };
    take(gl_vram_surface);
    for (i32 i = 0; i < gl_hires_window_count && scale > gl_vram_surface.scale; i++)
        take(gl_hires_windows[i]);
}

static void put_piece(const GlSurface& surface, i32 x, i32 y, i32 w, i32 h, i32 column, i32 row) {
    const GlRect target = surface.place(x, y, w, h);
    if (!target.w) return;
    gl_clip(target);
    gl.Uniform2i(gl_programs.copy.offset, (column - x + surface.first_column) * surface.scale,
                 (row - y) * surface.scale);
    const auto pass = [](GlTexels texels, GlStencil stencil) {
        gl_set_stencil(stencil);
        gl.Uniform1i(gl_programs.copy.texels, texels);
        gl_draw_everywhere();
    };
    if (!sw_mask_check) return pass(ALL_TEXELS, NO_STENCIL);
    pass(UNMASKED_TEXELS, sw_mask_set ? STENCIL_RESPECT_AND_PROTECT : STENCIL_RESPECT);
    pass(MASKED_TEXELS, STENCIL_RESPECT_AND_PROTECT);
}

// The targets are of one scale. All of a row is taken before any of it is put, as the console does. Where
// that is wider than a texture may be, its parts lie one below another in the scratch texture.
static void copy_rows(const GlSurface* targets, i32 count, i32 sx, i32 sy, i32 dx, i32 dy, i32 w, i32 h) {
    const i32 scale = targets->scale, widest = widest_piece(scale, w);
    const auto for_parts = [=](i32 x, i32 y, auto work) {
        for (i32 done = 0, below = 0; done < w; done += widest, below += h)
            for_pieces(x + done, y, std::min(widest, w - done), h,
                       [&](i32 left, i32 top, i32 columns, i32 rows, i32 column, i32 row) {
                           work(left, top, columns, rows, column, below + row);
                       });
    };
    size_scratch(widest * scale, (w + widest - 1) / widest * h * scale);
    gl_draw_to(scratch.framebuffer, {0, 0, scratch.width, scratch.height});
    for_parts(sx, sy, [=](i32 x, i32 y, i32 columns, i32 rows, i32 column, i32 row) {
        take_piece(scale, x, y, columns, rows, column, row);
    });
    gl_use_texture(UNIT_SURFACE, scratch.texture);
    gl_use_program(gl_programs.copy.program);
    gl.Uniform1i(gl_programs.copy.set_mask, sw_mask_set != 0);
    for (i32 i = 0; i < count; i++) {
        targets[i].draw_to();
        for_parts(dx, dy, [&](i32 x, i32 y, i32 columns, i32 rows, i32 column, i32 row) {
            put_piece(targets[i], x, y, columns, rows, column, row);
        });
    }
}

// The console copies row by row, so a copy onto rows below reads what it has written: as many rows at a time
// as lie between the two. Nor may the scratch texture grow without end.
void gl_copy_on_surfaces(i32 sx, i32 sy, i32 dx, i32 dy, i32 w, i32 h) {
    constexpr i32 SCRATCH_PIXELS = 2048 * 2048;
    gl_sync_vram();
    if (sw_mask_check) gl_renew_stencil();
    gl_set_blend(NO_BLEND);
    w = std::min<i32>(w, VRAM_WIDTH);
    const i32 below = (dy - sy) & 511,
              scale = gl_hires_window_count ? gl_hires_windows[0].scale : gl_vram_surface.scale;
    const i32 band =
        std::min(below ? below : VRAM_HEIGHT, std::max(SCRATCH_PIXELS / (VRAM_WIDTH * scale * scale), 1));
    for (i32 row = 0; row < h; row += band) {
        const auto copy_to = [=](const GlSurface* targets, i32 count) {
            copy_rows(targets, count, sx, sy + row, dx, dy + row, w, std::min(band, h - row));
        };
        if (gl_hires_window_count) copy_to(gl_hires_windows, gl_hires_window_count);
        copy_to(&gl_vram_surface, 1);
    }
    for_pieces(sx, sy, w, h, [](i32 x, i32 y, i32 columns, i32 rows, i32, i32) {
        gl_log_vram_event(VRAM_COPIED_FROM, {x, y, x + columns - 1, y + rows - 1});
    });
    for_pieces(dx, dy, w, h, [](i32 x, i32 y, i32 columns, i32 rows, i32, i32) {
        const VramRect copied = {x, y, x + columns - 1, y + rows - 1};
        gl_note_drawn(copied, sw_mask_check != 0);
        gl_log_vram_event(VRAM_COPIED_TO, copied);
    });
}

// The console's brightest is 248 on a surface and 255 for the host.
static u32 widened(u32 pixel) {
    const auto part = [=](u32 shift) {
        const u32 value = pixel >> shift & 255;
        return std::min(value + (value >> 5), 255u) << shift;
    };
    return 0xFF000000 | part(16) | part(8) | part(0);
}

void gl_read_pixels(u32* out, i32 stride_bytes, GLuint framebuffer, const GlRect& rect) {
    gl_read_from(framebuffer);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, stride_bytes / 4);
    gl.ReadPixels(rect.x, rect.y, rect.w, rect.h, GL_BGRA, GL_UNSIGNED_BYTE, out);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, 0);
    for (i32 row = 0; row < rect.h; row++, out += stride_bytes / 4)
        for (i32 i = 0; i < rect.w; i++) out[i] = widened(out[i]);
}

void gl_read_surface(u32* out, i32 stride_bytes, i32 x, i32 y, i32 w, i32 h, i32 scale) {
    const i32 widest = widest_piece(scale, w);
    if (widest < w) gl_read_surface(out + widest * scale, stride_bytes, x + widest, y, w - widest, h, scale);
    w = widest;
    gl_sync_vram();
    const i32 width = w * scale, height = h * scale;
    size_scratch(width, height);
    gl_draw_to(scratch.framebuffer, {0, 0, scratch.width, scratch.height});
    for_pieces(x, y, w, h, [&](i32 left, i32 top, i32 columns, i32 rows, i32 column, i32 row) {
        take_piece(scale, left, top, columns, rows, column, row);
    });
    gl_read_pixels(out, stride_bytes, scratch.framebuffer, {0, 0, width, height});
}

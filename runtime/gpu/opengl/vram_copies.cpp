/*
 * Moves pixels between gpu_vram, a texture of 16-bit words and the scaled surfaces, with lists of
 * rectangles that say which copy is behind. What is marked dirty in gpu_vram goes to the words and
 * is drawn from there into the surfaces. What is drawn on the surfaces is noted, packed into the
 * words when it is wanted there, and read from them into gpu_vram. The open batch is flushed
 * before an upload or a packing, since its primitives belong to the earlier contents. The
 * stencil's mask bits and the changed tiles are tracked by the same rectangles.
 */
#include "gpu/opengl/vram_copies.h"

#include "gpu/gpu_state.h"
#include "gpu/opengl/batch.h"
#include "gpu/opengl/hires_windows.h"
#include "gpu/opengl/opengl.h"
#include "gpu/opengl/programs.h"
#include "gpu/opengl/vram_events.h"
#include "gpu/opengl/wide_surfaces.h"

#include <algorithm>
#include <chrono>
#include <utility>

GlStats gl_stats;

static GLuint words, words_framebuffer;

static VramRects<16> dirty;   // newer in gpu_vram
static VramRects<8> drawn;    // newer on the surfaces than in the words
static VramRects<8> unread;   // newer on the graphics card than in gpu_vram
static VramRects<4> unmasked; // where the stencil doesn't know the mask bits
static u64 dirty_tiles[32];   // a row of 64 tiles each

bool gl_create_vram_words() {
    words = gl_create_texture(UNIT_WORDS, GL_NEAREST);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_R16UI, VRAM_WIDTH, VRAM_HEIGHT, 0, GL_RED_INTEGER, GL_UNSIGNED_SHORT,
                  nullptr);
    gl.GenFramebuffers(1, &words_framebuffer);
    gl_draw_to(words_framebuffer, {0, 0, VRAM_WIDTH, VRAM_HEIGHT});
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, words, 0);
    dirty = {}, drawn = {}, unread = {}, unmasked = {};
    return gl_framebuffer_complete();
}

void gl_delete_vram_words() {
    gl.DeleteFramebuffers(1, &words_framebuffer);
    gl_delete_texture(words);
    words = words_framebuffer = 0;
}

void gl_use_vram_words(GlUnit unit) { gl_use_texture(unit, words); }

// Columns 20 to 50 touch tiles 1 to 3: ~0 >> 60 is 0xF, ~0 << 1 drops bit 0, and together they
// give 0xE. Both ends are inclusive and have to lie within 0 to 1023, or the shifts leave their
// range.
static u64 tile_columns(i32 x0, i32 x1) { return ~0ull >> (63 - x1 / 16) & ~0ull << x0 / 16; }

static void mark_tiles(const VramRect& rect) {
    gl_stats.dirty_marks++;
    const u64 columns = tile_columns(rect.x0, rect.x1);
    for (i32 row = rect.y0 / 16; row <= rect.y1 / 16; row++) dirty_tiles[row] |= columns;
}

int gl_vram_rect_dirty(i32 x, i32 y, i32 width, i32 height) {
    const VramRect rect = VramRect{x, y, x + width - 1, y + height - 1}.within(ALL_OF_VRAM);
    if (!gl_ready || rect.empty()) return 0;
    const u64 columns = tile_columns(rect.x0, rect.x1);
    for (i32 row = rect.y0 / 16; row <= rect.y1 / 16; row++)
        if (dirty_tiles[row] & columns) return 1;
    return 0;
}

void gl_clear_dirty_tiles(i32 x, i32 y, i32 width, i32 height) {
    const VramRect rect = VramRect{x, y, x + width - 1, y + height - 1}.within(ALL_OF_VRAM);
    if (rect.empty()) return;
    for (i32 row = rect.y0 / 16; row <= rect.y1 / 16; row++)
        dirty_tiles[row] &= ~tile_columns(rect.x0, rect.x1);
}

void gl_reset_dirty_tiles() { mark_tiles(ALL_OF_VRAM); }

void gl_mark_vram_dirty(i32 x0, i32 y0, i32 x1, i32 y1) {
    const VramRect rect = VramRect{x0, y0, x1, y1}.within(ALL_OF_VRAM);
    if (rect.empty() || dirty.add(rect)) return;
    // A movie's pictures pile up until something is drawn again.
    if (gl_ready && !gl_sw_authority_24bit) gl_upload_dirty_vram();
    // An upload has emptied the list by now. Where it was held back, the list still has to take
    // the rectangle in.
    dirty.add_anyhow(rect);
}

void gl_mark_vram_dirty_wrapped(i32 x, i32 y, i32 width, i32 height) {
    x &= VRAM_WIDTH - 1, y &= VRAM_HEIGHT - 1;
    const i32 right = x + std::min<i32>(width, VRAM_WIDTH) - 1,
              bottom = y + std::min<i32>(height, VRAM_HEIGHT) - 1;
    // Four copies, shifted by the size of VRAM; those that miss it come out empty and are dropped.
    // With x 1000 and width 100, right is 1099: unshifted it marks 1000 to 1023, shifted 0 to 75.
    for (const i32 left : {0, +VRAM_WIDTH})
        for (const i32 top : {0, +VRAM_HEIGHT})
            gl_mark_vram_dirty(std::max(x - left, 0), std::max(y - top, 0), right - left, bottom - top);
}

static void upload_words(const VramRect& rect) {
    gl_use_vram_words();
    // Rows lie VRAM_WIDTH words apart in gpu_vram, however narrow the rectangle. Both settings go
    // back to OpenGL's defaults, so that other uploads don't inherit them.
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 2);
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, VRAM_WIDTH);
    gl.TexSubImage2D(GL_TEXTURE_2D, 0, rect.x0, rect.y0, rect.width(), rect.height(), GL_RED_INTEGER,
                     GL_UNSIGNED_SHORT, gpu_vram + vram_index((u32)rect.x0, (u32)rect.y0));
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 4);
}

static u64 nanoseconds() { return (u64)std::chrono::steady_clock::now().time_since_epoch().count(); }

void gl_upload_dirty_vram() {
    if (!dirty.count || !gl_ready) return;
    gl_flush_batch(); // drawn before, with the textures of before
    const u64 start = nanoseconds();
    const auto uploads = std::exchange(dirty, {});
    for (const VramRect& rect : uploads) {
        upload_words(rect), mark_tiles(rect), unmasked.add_anyhow(rect);
        gl_log_vram_event(VRAM_UPLOADED, rect);
        gl_stats.uploaded_pixels += (u64)(rect.width() * rect.height());
    }
    const u64 taken = nanoseconds();
    gl_stats.upload_calls++;
    gl_stats.uploads += (u64)uploads.count;
    gl_stats.upload_ns += taken - start;

    gl_set_blend(NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl_use_program(gl_programs.upload.program);
    // Each triangle covers the whole surface and the clip cuts it to the rectangle; one beside the
    // surface gives an empty clip.
    gl_for_surfaces([&](const GlSurface& surface) {
        surface.draw_to();
        gl.Uniform1i(gl_programs.upload.scale, surface.scale);
        gl.Uniform1i(gl_programs.upload.first_column, surface.first_column);
        for (const VramRect& rect : uploads) {
            gl_clip(surface.place(rect.x0, rect.y0, rect.width(), rect.height()));
            gl_draw_everywhere();
        }
    });
    gl_stats.redraw_ns += nanoseconds() - taken;
}

// The upload flushes only when something is dirty, so the batch is flushed here for the other
// case.
void gl_sync_vram() {
    gl_flush_batch();
    gl_upload_dirty_vram();
}

// Nothing is noted for reading back while gl_dual_raster is set. The rectangle has to lie within
// VRAM, as mark_tiles indexes without checking.
void gl_note_drawn(const VramRect& rect, bool stencil_follows) {
    if (rect.empty()) return;
    drawn.add_anyhow(rect);
    if (!stencil_follows) unmasked.add_anyhow(rect);
    if (!gl_dual_raster) unread.add_anyhow(rect);
    mark_tiles(rect);
}

void gl_pack_hires(const VramRect& wanted) {
    if (!drawn.meets(wanted)) return;
    gl_flush_batch();
    gl_set_blend(NO_BLEND);
    gl_set_stencil(NO_STENCIL);
    gl_use_texture(UNIT_SURFACE, gl_vram_surface.texture);
    gl_draw_to(words_framebuffer, {0, 0, VRAM_WIDTH, VRAM_HEIGHT});
    gl_use_program(gl_programs.pack.program);
    gl.Uniform1i(gl_programs.pack.scale, gl_vram_surface.scale);
    // Whole rectangles are packed, even where only a corner meets wanted, so that they can leave
    // the list. After a removal i stays, since another entry may have taken that place.
    for (i32 i = 0; i < drawn.count;) {
        const VramRect rect = drawn.rects[i];
        if (!rect.meets(wanted)) {
            i++;
            continue;
        }
        gl_clip({rect.x0, rect.y0, rect.width(), rect.height()});
        gl_draw_everywhere();
        gl_log_vram_event(VRAM_PACKED, rect);
        drawn.remove(i);
    }
    gl_stats.packs++;
}

static void read_words(const VramRect& rect, u16* destination, i32 row_length) {
    gl_read_from(words_framebuffer);
    // Rows of u16 are stored without padding: at the default alignment of 4, a row of 3 words
    // would take 8 bytes, not 6.
    gl.PixelStorei(GL_PACK_ALIGNMENT, 2);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, row_length);
    gl.ReadPixels(rect.x0, rect.y0, rect.width(), rect.height(), GL_RED_INTEGER, GL_UNSIGNED_SHORT,
                  destination);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, 0);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 4);
}

void gl_readback_vram() {
    if (!gl_ready || gl_sw_authority_24bit || !unread.count) return;
    const auto wanted = std::exchange(unread, {});
    gpu_hand_over_upload(); // or the pixels that came in so far would be overwritten
    // Brings newer pixels of gpu_vram into the words first. Otherwise a dirty part inside a
    // rectangle read below would be overwritten by older words.
    gl_sync_vram();
    for (const VramRect& rect : wanted) gl_pack_hires(rect);
    for (const VramRect& rect : wanted) {
        read_words(rect, gpu_vram + vram_index((u32)rect.x0, (u32)rect.y0), VRAM_WIDTH);
        gl_log_vram_event(VRAM_READ_BACK, rect);
    }
    gl_stats.readbacks++;
}

// Refuses a rectangle that crosses an edge instead of cutting it, so destination needs room for
// exactly width * height words. The unread list stays as it is, because gpu_vram gets nothing
// here.
int gl_read_vram_rect(i32 x, i32 y, i32 width, i32 height, u16* destination) {
    const VramRect rect = {x, y, x + width - 1, y + height - 1};
    if (!gl_ready || rect.empty() || !ALL_OF_VRAM.holds(rect)) return 0;
    gl_sync_vram();
    gl_pack_hires(rect);
    read_words(rect, destination, width);
    gl_log_vram_event(VRAM_READ, rect);
    return 1;
}

template <i32 Capacity> static VramWaiting waiting(const VramRects<Capacity>& rects) {
    VramWaiting all = {rects.count, rects.rects[0]};
    for (const VramRect& rect : rects) all.bounds = all.bounds.with(rect);
    return all.count ? all : VramWaiting{};
}
GlVramState gl_vram_state() { return {waiting(dirty), waiting(drawn), waiting(unread)}; }

// gpu_vram wins over everything: drawings not read back yet are given up. The upload itself waits
// for the next gl_upload_dirty_vram.
void gl_reload_vram() {
    if (!gl_ready) return;
    gl_flush_batch();
    drawn = {}, unread = {}, dirty = {};
    gl_mark_vram_dirty(0, 0, VRAM_WIDTH - 1, VRAM_HEIGHT - 1);
    gl_sw_authority_24bit = gpu.colour24 != 0;
}

static void renew_stencil_of(const GlSurface& surface, bool whole_rows) {
    const i32 width = surface.columns * surface.scale;
    gl_draw_to(surface.stencil_framebuffer, {0, 0, width, VRAM_HEIGHT * surface.scale});
    gl_use_texture(UNIT_SURFACE, surface.texture);
    gl_use_program(gl_programs.stencil);
    for (const VramRect& rect : unmasked) {
        GlRect part = surface.place(rect.x0, rect.y0, rect.width(), rect.height());
        if (whole_rows) part.x = 0, part.w = width;
        gl_clip(part);
        // Drawing with STENCIL_PROTECT only adds protection, so that of pixels no longer masked is
        // cleared first, within the same clip.
        gl.Clear(GL_STENCIL_BUFFER_BIT);
        gl_set_stencil(STENCIL_PROTECT);
        gl_draw_everywhere();
    }
}

void gl_renew_stencil() {
    if (!unmasked.count) return;
    gl_set_blend(NO_BLEND);
    gl_for_surfaces([](const GlSurface& surface) { renew_stencil_of(surface, false); });
    // Their margins lie beside the drawing area.
    gl_for_wide_surfaces([](const GlSurface& surface) { renew_stencil_of(surface, true); });
    // Emptied only after the last surface, as each one goes through the full list.
    unmasked = {};
}

void gl_forget_stencil() { unmasked.add_anyhow(ALL_OF_VRAM); }

// Keeps the copies of VRAM in step: which parts of which copy are newer than the others.
#pragma once

#include "gpu/opengl/programs.h"
#include "gpu/opengl/surfaces.h"
#include "gpu/opengl/vram_rects.h"

bool gl_create_vram_words(); // the texture of 16-bit words
void gl_delete_vram_words();
void gl_use_vram_words(GlUnit unit = UNIT_WORDS); // as what programs read from

// gpu_vram is newer there. The wrapped form takes a rectangle that may cross the edges.
void gl_mark_vram_dirty(i32 x0, i32 y0, i32 x1, i32 y1);
void gl_mark_vram_dirty_wrapped(i32 x, i32 y, i32 width, i32 height);
void gl_upload_dirty_vram();

// The surfaces are newer there.
void gl_note_drawn(const VramRect& rect, bool stencil_follows);
// The words that a primitive is textured from must show what was drawn before it.
void gl_pack_hires(const VramRect& wanted);

// The stencil holds the mask bits of all that was drawn so far.
void gl_renew_stencil();
void gl_forget_stencil(); // a surface is new

int gl_read_vram_rect(i32 x, i32 y, i32 width, i32 height, u16* destination); // 0 = refused

// 16 x 16 pixel tiles that changed since they were last shown.
int gl_vram_rect_dirty(i32 x, i32 y, i32 width, i32 height);
void gl_clear_dirty_tiles(i32 x, i32 y, i32 width, i32 height);
void gl_reset_dirty_tiles(); // all of them changed

// What waits to be taken over from one copy to the next.
struct VramWaiting {
    i32 count;
    VramRect bounds; // of all together
};
struct GlVramState {
    VramWaiting uploads, packs, readbacks;
};
GlVramState gl_vram_state();

// Since the start, for diagnostics and measurements.
enum BatchEnd { END_ALONE, END_AREA, END_BLENDING, END_MASK, END_FILTER, END_WIDE, END_FULL, BATCH_ENDS };
struct GlStats {
    u64 batches, blended_alone; // the second: blended primitives that needed a batch of their own
    u64 ended_by[BATCH_ENDS];   // why the next primitive couldn't join a batch
    u64 uploads, packs, readbacks;
    u64 dirty_marks; // rectangles whose tiles changed
    u64 upload_calls, uploaded_pixels;
    u64 upload_ns, redraw_ns; // taking words over, and drawing them into the surfaces
};
extern GlStats gl_stats;

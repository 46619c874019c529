// Pictures that a game itself draws between two of its frames. Whoever makes the game draw them hands them
// over with the next frame; until the one after it they stand in the window in place of blends.
#pragma once

#include "gpu/opengl/render_target.h"

enum { RENDER_PASSES = 17 };

struct GlRenderPasses {
    bool valid;               // filled: the next frame brings them along
    i32 display_x, display_y; // where in VRAM that frame is displayed from
    u32 count;
    u32 positions[RENDER_PASSES]; // in time, ascending: 0x10000 is the end of the span
    GlTarget pictures[RENDER_PASSES];
    u32 frames;          // how long the span lasts
    bool first_is_drawn; // else the frame itself becomes the first picture
};

// The set to fill, with `count` pictures as large as the frames; null = refused (blending.h).
GlRenderPasses* gl_prepare_render_passes(u32 count);

struct GlRenderPassStats {
    u64 flips;                  // sets that were shown
    u64 presents, blends, late; // blends of two passes; late: beyond the span
    u64 stale, dropped;         // sets that were shown too long, or never to the end
    u32 passes;                 // pictures of the set that was shown last
};
extern GlRenderPassStats gl_render_pass_stats;
u32 gl_render_pass_memory(u64* bytes); // answers with the number of pictures

// The pictures of the next `count` sets are written into the folder; answers how many are waited for.
int gl_set_blend_dump(const char* directory, int count);

// For the blending: a new frame was captured; it is being shown from now on; what to show at a time.
void gl_expect_render_passes(const i32 (&display)[2], const GlTarget& frame);
void gl_start_render_passes(double start, double frame_seconds, const GlTarget& frame);
struct GlPassPair {
    GLuint lower, upper;
    double weight; // of the upper
};
bool gl_render_pass_at(double time, GlPassPair* out);
void gl_forget_render_passes();
void gl_delete_render_passes();

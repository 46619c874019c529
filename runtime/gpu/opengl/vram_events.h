// What happened to the copies of VRAM lately, and whether they agree: for whoever looks for a fault.
#pragma once

#include "gpu/opengl/vram_rects.h"

enum VramEventKind : u8 {
    VRAM_UPLOADED = 1, // from gpu_vram to the graphics card
    VRAM_FILLED,
    VRAM_COPIED_FROM,
    VRAM_COPIED_TO,
    VRAM_DRAWN,      // the pixels that a primitive may cover
    VRAM_PACKED,     // from the surfaces to the words that textures are read from
    VRAM_READ_BACK,  // from those to gpu_vram
    VRAM_SHOWN_WIDE, // columns and rows of a wide surface, not of VRAM
    VRAM_WRITTEN,    // by the game, to gpu_vram
    VRAM_READ,       // from the words, for somebody who asked for a part
    VRAM_COMPARED
};
struct VramEvent {
    u32 frame;
    VramEventKind kind;
    i16 x0, y0, x1, y1; // inclusive; what the game writes past an edge goes on at the opposite one
};
enum { VRAM_EVENTS = 65536 };
void gl_log_vram_event(VramEventKind kind, const VramRect& rect);
u64 gl_vram_op_count();
int gl_vram_op_at(u64 index, VramEvent* out); // 0 = not there yet, or no longer

// gpu_vram against what the graphics card has. Where the card draws and nobody has read VRAM back, they
// differ.
struct VramComparison {
    u32 different; // words
    VramRect bounds;
    struct Sample {
        i32 x, y;
        u16 here, on_card;
    } samples[8]; // spread over the differing words
    i32 sample_count;
};
int gl_compare_vram(VramComparison* out); // one more than the samples; 0 = there is no graphics card

/* One frame's picture: primitives go into an ordering table, far ones first, and the GPU fetches the whole
 * list by DMA while the next frame is being worked out. */
#ifndef DRAWING_H
#define DRAWING_H

#include "vectors.h"

#define SCREEN_WIDTH 320
#define SCREEN_HEIGHT 240
#define DEPTHS 512 /* of the ordering table; 0 is nearest */

#define RGB(r, g, b) ((u32)(r) | (u32)(g) << 8 | (u32)(b) << 16)
#define UV(u, v) ((u32)(u) | (u32)(v) << 8)

struct texture {
    u16 page, palette; /* as the primitives name them */
};

void drawing_start(void);
/* The frame's list is closed, drawn and shown; returns when the picture is complete. */
void drawing_show(void);
u32 frames_since_start(void);
void wait_frames(int count);

/* Room for a primitive of so many words behind its link, put at that depth. */
u32* draw_packet(int depth, int words);

void draw_quad(int depth, const u32 corners[4], u32 colour);
void draw_shaded_quad(int depth, const u32 corners[4], const u32 colours[4]);
void draw_textured_quad(int depth, const u32 corners[4], const struct texture* texture, u32 left_top,
                        u32 size);
void draw_rectangle(int depth, int x, int y, int width, int height, u32 colour);
void draw_text(int x, int y, u32 colour, const char* format, ...);

/* A 4-bit texture of 64 x 64 texels and its sixteen colours, number 0 to 9. */
struct texture texture_load(int number, const u8 texels[64][64], const u16 colours[16]);

#endif

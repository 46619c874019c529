// The graphics processor: two ports for the bus and DMA, one call per video frame, and what the host asks of
// it. GP0 words become packets, packets become calls of the renderer back-end; GP1 sets the display.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum { VRAM_WIDTH = 1024, VRAM_HEIGHT = 512 };
enum { PORT_GP0 = 0x1F801810, PORT_GP1 = 0x1F801814 };

// Pixels are 16 bits: red 0-4, green 5-9, blue 10-14, 15 the mask bit.
extern u16 gpu_vram[VRAM_WIDTH * VRAM_HEIGHT];

// The ports: 0x1F801810 (GP0, GPUREAD) and 0x1F801814 (GP1, GPUSTAT).
u32 gpu_read_data(void);
u32 gpu_read_status(void);
int gpu_status_steady(void); // reading it changes nothing
void gpu_write_gp0(u32 word);
void gpu_write_gp1(u32 word);

// Pixels that polygons, rectangles, lines, fills and copies have covered.
extern u64 gpu_drawn_pixels;
extern u64 gpu_visible_primitives; // at least a part of them lay in the picture

// Guest address of the GP0 word being written; whoever writes the port sets it first. -1 = unknown.
extern i32 gp0_word_source;
void gp0_set_word_source(i32 address);

void gpu_init(void); // power-on: clears VRAM, applies the configured video standard
void gpu_reset(int clear_vram);
int gpu_set_pal(int pal);

// End of a video frame, after the frame clock has raised the interrupt; calls frame_callback last.
void gpu_vblank(void);
extern void (*frame_callback)(void);
void gpu_set_frame_callback(void (*callback)(void));
// The guest has brought a picture into VRAM; null = nobody looks.
extern void (*vram_uploaded)(int x, int y, int w, int h);

// The block of a save state; VRAM travels beside it through the renderer back-end.
struct ByteWriter;
int gpu_serialize(struct ByteWriter* writer);
int gpu_state_size(void);
void gpu_save_state(void* block);
int gpu_load_state(const void* block, u32 length);

// What the host reads.
typedef struct GpuDrawState {
    i32 area_x1, area_y1, area_x2, area_y2; // inclusive
    i32 offset_x, offset_y;
} GpuDrawState;

int gpu_is_colour24(void);
int gpu_is_pal(void);
int gpu_display_disabled(void);
void gpu_get_display_ranges(int* x1, int* x2, int* y1, int* y2, int* hres1, int* hres2);
void gpu_get_draw_state(GpuDrawState* state);
u64 gpu_display_start_change_count(void); // the game's own frame rate shows here

// Words of a GP0 packet with its command; -1 for polylines, 0 for unknown commands.
i32 gp0_command_length(u32 command);
u64 gpu_gp0_word_count(void);
void gpu_packet_counts(u64* nop, u64* fill, u64* draw, u64* env, u64* other);
u32 gpu_command_count(u32 command);

// Users of the precision records; switching one on makes the geometry coprocessor keep them.
void gpu_set_precise_geometry_for_gpu(int on);
void gpu_set_precise_geometry_for_wide(int on);
void gpu_set_precise_tables_clear(int on);
int gpu_precise_geometry_for_gpu(void);
int gpu_precise_geometry_wide_count(u64* triangles); // drawn since it was switched on; the output may be null
// Textured polygons of a widened picture: tried, left to the usual way (no record, or in their place anyway),
// drawn from exact positions; and triangles beyond the console's size.
void gpu_precise_wide_counters(u64* tried, u64* without_record, u64* in_place, u64* drawn, u64* oversize);
u32 gpu_perspective_triangle_count(void); // drawn by the software renderer with depths

C_LINKAGE_END

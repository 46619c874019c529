// The records behind the GPU's ports, for the files of this folder and for widescreen play, which reads the
// display registers. GpuState is what the console has and a save state keeps; GpuBookkeeping is for the host.
#pragma once

#include "base/types.h"
#include "gpu/gpu.h"

enum Gp0State : u32 { GP0_IDLE, GP0_PARAMETERS, GP0_UPLOAD, GP0_POLYLINE, GP0_SHADED_POLYLINE };

struct GpuState {
    // GP0(E1) to GP0(E6)
    u32 texpage_x_base; // 64 pixels
    u32 texpage_y_base; // 256 lines
    u32 semi_transparency_mode;
    u32 texture_depth;
    u32 dither;
    u32 draw_to_display;
    u32 texture_disable; // bit 0; rectangles show their texture mirrored: bit 1 left to right, 2 top to
                         // bottom
    u32 texture_window;  // the 20 bits as written
    u32 set_mask_bit;
    u32 check_mask_bit;
    u32 draw_area_x1, draw_area_y1, draw_area_x2, draw_area_y2; // inclusive
    i32 draw_offset_x, draw_offset_y;

    // GP1
    u32 interlace_field;
    u32 reverse_flag;
    u32 hres1, hres2;
    u32 vres;
    u32 is_pal;
    u32 colour24;
    u32 interlaced;
    u32 display_disabled = 1;
    u32 irq_pending;
    u32 dma_direction;
    u32 odd_field;
    u32 display_start_x, display_start_y;
    u32 hrange_x1 = 512, hrange_x2 = 3072; // video clock ticks
    u32 vrange_y1 = 16, vrange_y2 = 256;   // scan lines
    u32 gpuread_latch;

    // The packet being collected
    u32 gp0_state;
    u32 gp0_fifo[16];
    i32 gp0_count, gp0_capacity;

    u16 poly_colour, poly_prev_colour; // 15-bit
    i32 poly_prev_x, poly_prev_y;      // with the drawing offset
    i32 poly_semi;
    i32 poly_phase;

    // CPU to VRAM, and VRAM to CPU; the cursors count inside the rectangle
    u16 upload_x, upload_y, upload_w, upload_h;
    u16 upload_cur_x, upload_cur_y;
    u32 upload_words_left;
    i32 vram_to_cpu_active;
    u16 download_x, download_y, download_w, download_h;
    u16 download_cur_x, download_cur_y;

    // How far right 24-bit pictures were uploaded, in 16-bit columns; 0 = unknown
    u32 colour24_edge;
    i32 colour24_edge_hold; // frames during which uploads don't move the edge
    u32 last_vrange_height;
};

extern GpuState gpu;
extern i32 gpu_packet_source; // gp0_word_source of the packet's command word; -1 = none

// Which halves of the display were drawn to lately: both mean a split screen.
struct SplitScreen {
    u8 left_age = 255, right_age = 255; // frames; 255 = not seen
    u8 left_seen, right_seen;           // in this frame
    u16 display_w, display_h;           // what the flags refer to
    u16 last_w, last_h;
};

// Frame numbers of the latest signs that the picture is a 3D scene.
struct SceneMarkers {
    u32 sprite_tag_frame;
    u32 shaded_polygon_frame;
    u32 offscreen_frame;        // second frame running with four polygons beyond the screen's sides
    u32 offscreen_marked_frame; // latest frame with four of them
    u32 offscreen_count_frame;
    i32 offscreen_count;
    i32 previous_offscreen_count; // of the frame before, 0 when it had none
};

struct DrawOffsetRange {
    i32 min_y = 0x7FFFFFFF, max_y = -0x7FFFFFFF;
    i32 changes;
};

struct GpuBookkeeping {
    u32 configured_pal;
    u32 status_read_count; // since the last VBlank
    u32 poll_hack_count;
    i32 recent_display_x[4]; // the last distinct display starts, oldest first: keys of the wide surfaces
    i32 recent_display_x_count;
    u64 display_start_changes;
    SplitScreen split;
    SceneMarkers scene;
    DrawOffsetRange draw_offset, last_draw_offset;
    i32 poly_x_shift; // widescreen shift of the open polyline
    bool poly_shift_pending;
};
extern GpuBookkeeping gpu_bookkeeping;

inline u32 vram_index(u32 x, u32 y) { return (y & 511) * VRAM_WIDTH + (x & 1023); }
inline int signed_11(u32 bits) { return (i32)(bits << 21) >> 21; }
// Words from one vertex of a polygon packet to the next, by the command: texture coordinates, colours.
inline int vertex_stride(u32 command) { return 1 + (command >> 2 & 1) + (command >> 4 & 1); }
inline int vertex_count(u32 command) { return command & 8 ? 4 : 3; }
// Where a rectangle's packet places it, without the drawing offset.
struct PacketBox {
    int x, y, w, h;
};
PacketBox rectangle_box(const u32* words);
// The top five bits of each component of a 24-bit command colour.
inline u16 colour15(u32 c) { return (u16)((c >> 3 & 0x1F) | (c >> 6 & 0x3E0) | (c >> 9 & 0x7C00)); }

// GP0, from the intake to the back-end.
void gpu_execute_packet();
void gpu_execute_command(u32 command);
void gpu_finish_vram_upload();
void gpu_count_line(i32 width, i32 height); // among the drawn pixels
void gpu_abandon_packet();                  // GP1(01): an open upload keeps what it has written
void gpu_hand_over_upload();                // gives the back-end what an open upload has written so far

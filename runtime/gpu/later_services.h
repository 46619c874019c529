// What the GPU asks of widescreen play, mods, translations and the OpenGL renderer, until
// they are there: the defaults in later_services.cpp draw the plain picture. Some stand in
// the machine core's file of the same name.
#pragma once

#include "base/types.h"
#include "gpu/renderer_backend.h"
#include "processor/later_services.h"

C_LINKAGE_BEGIN

// Widescreen play. Mode 1 squashes 2D elements by the display's ratio, mode 2 draws a wider picture.
extern i32 widescreen_native_wide;   // a split screen's half is drawn wide
extern i32 widescreen_blank_refresh; // GP1(03) blackens the margins of the wide surfaces
extern i32 widescreen_corner_hud;    // full-width HUD frames reach into the margins
extern u32 widescreen_sprite_anchor_addr, widescreen_sprite_anchor_flag;
// The part of VRAM that is drawn wide; 0 = none. Outputs may be null.
int widescreen_native_wide_span(int* x, int* base_width, int* wide_width, int* margin);
int widescreen_base_width(void); // of that part, else of the display
int widescreen_display_x_origin(void);
void widescreen_update_wide_surface(void);

// HUD items that the analysis of the display list has found.
typedef struct HudItem {
    u32 source; // guest address of the packet
    i32 anchor; // column it keeps its distance to
    u32 words;
    u64 hash;
    u8 both_sides; // drawn once at the left and once at the right
} HudItem;
extern i32 widescreen_hud_squash;
const HudItem* widescreen_hud_item(u32 source); // null when there is none
void widescreen_drop_hud_analysis(void);        // the guest has changed a packet since

// Looks a display list over before DMA feeds it to the GPU, and drops what it found when a node that DMA
// comes to is not the one it has seen.
void widescreen_analyse_display_list(u32 start);
void widescreen_check_display_list_node(u32 address, u32 header);
void widescreen_recheck_display_list_node(u32 address, u32 words);

// The capture of code that the game loads: what a transfer from the disc overwrites, and what it has brought.
void overlay_capture_preserve_outgoing(u32 address, u32 length);
void overlay_capture_note_dma_block(u32 address, u32 length, const u8* bytes);

void mod_frame_tick(void);
void xlate_on_vram_upload(int x, int y, int w, int h);

// OpenGL.
typedef struct PreciseVertex {
    double xw, yw, w; // homogeneous position
    double u, v;      // texels
    double r, g, b;   // 0 to 1
} PreciseVertex;
int gl_wide_drawing_active(void);
void gl_count_oversized_wide(int count);
void gl_draw_precise_triangle(const PreciseVertex vertices[3], u32 texpage, u32 clut_x, u32 clut_y, int raw,
                              int semi_mode, int perspective);

C_LINKAGE_END

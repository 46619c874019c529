// The renderer that draws with the graphics card, at up to 32 times the console's resolution. It keeps VRAM
// three times: gpu_vram, where the processor's transfers land; the same words as a texture, which polygons
// are textured from; and a picture of it at the chosen scale, which is drawn on and shown. Whoever needs the
// newest pixels brings them over first.
#pragma once

#include "base/types.h"

// The window that the front end made a context for; the context is current for the whole run.
struct GlHost {
    void* (*find_function)(const char* name);
    void (*window_size)(i32* width, i32* height); // in pixels
    float (*window_density)();                    // pixels a unit of window positions
    void (*swap)();
    double (*seconds)(); // of a clock that never goes back
    void (*wait_until)(double seconds);
};

// After gpu_init and set_internal_scale. 0 = this machine's OpenGL can't do it, and the
// software renderer draws.
int gl_init(const GlHost& host);
void gl_shutdown();

extern u8 gl_ready; // of this folder: between gl_init and gl_shutdown
extern i32 gl_requested_scale;
extern i32 gl_internal_scale; // of the displayed picture
extern i32 gl_surface_scale;  // of the whole VRAM
extern u8 gl_hires_window;    // only the displayed part is drawn at gl_internal_scale
extern i32 gl_scale_clamp_reasons;
enum { CLAMPED_BY_TEXTURE_LIMIT = 1, CLAMPED_BY_MEMORY = 2 };

// The software renderer draws gpu_vram too, and is what VRAM reads are answered from: while the display shows
// 24-bit pictures, or for the whole run.
extern u32 gl_sw_authority_24bit;
extern u32 gl_dual_raster;

void gl_sync_vram();     // what was written to gpu_vram reaches the graphics card
void gl_readback_vram(); // and back
void gl_reload_vram();   // after gpu_vram was replaced as a whole

// Pictures between the game's own, for displays that refresh more often: the last two frames are kept, and
// while the next one is due the window shows them blended, the newer one ever stronger.
#pragma once

#include "base/types.h"

struct GlRect;

enum GlBlendMode { BLEND_LINEAR, BLEND_BY_CHANGE, BLEND_HOLD }; // the second one jumps where much has changed

// present_rate 0: as often as the display refreshes. Says whether it is on now.
void gl_configure_frame_blending(int enabled, int mode, double host_hz, double present_rate,
                                 double guest_fps);
// No pictures in between for now: menus, movies and frames that come as fast as they can. How a 2D screen is
// fitted into the window is gl_set_static_screen_flag's.
void gl_set_static_screen(int on);
void gl_set_flip_aware_blending(int mode); // 1: over as many frames as the game takes for a new picture
int gl_frame_blending_active();

struct GlFrameBlendingStats {
    u64 captures, repeated, presents;
    u32 frames_per_change;
    double present_us; // that a picture takes, lately; 0 until there were three
};
extern GlFrameBlendingStats gl_blending_stats;

struct GlFrameBlendingStatus {
    bool enabled, static_screen;
    i32 captured;                 // frames that there are to blend, up to two
    double host_hz, present_rate; // present_rate: pictures a second, 0 while it is off
};
GlFrameBlendingStatus gl_frame_blending_status();

void gl_reset_blending(); // the last frames are no longer what the next one follows
void gl_delete_blending();

// Takes the part of a surface that is displayed. `keys` change with every new picture of the game,
// as does `changed`.
void gl_blend_capture(u32 framebuffer, const GlRect& area, const i32 (&keys)[2], bool changed);
// Lasts until the next frame is due. show(texture) puts a picture of the captured size into the window.
void gl_present_blended(void (*show)(u32 texture));

// Whether pictures that the game itself draws between its frames (render_passes.h) would be taken: 0 yes, 1
// blending is off, 2 refused, 6 no frame yet.
int gl_render_pass_refusal();
void gl_set_render_pass_refuse(int on);
bool gl_blended_size(i32* width, i32* height); // of the frames; false = there is none yet

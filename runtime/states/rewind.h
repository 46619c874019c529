// The last minutes of play, to go back to: a state every few frames, kept in memory with a small picture.
// The player opens a strip of the pictures, walks along it and loads one; what came after it is forgotten.
#pragma once

#include "board/cpu_context.h"

// From the settings; each takes the nearest value that there is.
void rewind_set_setting(i32 on);
void rewind_snap_depth(u32 snapshots);
void rewind_snap_interval(u32 frames);
int rewind_enabled(); // PSX_REWIND and its like win over the settings

void rewind_init(u32 entry);
void rewind_shutdown();
void rewind_capture_due();                             // once a frame
void rewind_service(CpuContext* cpu, u32 resume_hint); // at a safe point
bool rewind_is_waiting();                              // for one
bool rewind_forget_load();                             // that waits; false when there is none

int rewind_toggle_view();
bool rewind_view_is_open();
void rewind_seek(i32 delta);
void rewind_view_input(bool left, bool right, bool load, bool close, u32 now_ms);
void rewind_fade_step(u32 now_ms);
float rewind_menu_render(const u32** pixels, i32* width, i32* height); // an OsdMenuPicture

// Keeps the guest's frames (59.94 or 50 a second) in step with the display: through the driver's vertical
// sync where whole refreshes fit a frame, else by sleeping until each frame is due.
#pragma once

#include "base/types.h"

constexpr double NTSC_FRAME_MS = 16.683350016683352, PAL_FRAME_MS = 20;

extern double guest_frame_period_ms;
extern double pacing_frame_period_ms; // between two presents; 0 = as fast as it goes
double game_speed();                  // of the console's, as these two have it
extern double host_refresh_hz;        // 0 = unknown
extern u64 present_pacer; // deadline of the next present in performance-counter ticks; 0 = none yet
extern i32 present_mode;  // the swap interval in use

// Display refreshes that make one guest frame; 0 when no whole number of 1 to 4 fits within 2%.
int refreshes_per_frame(double hz, double frame_period_ms);

// The deadline after `deadline` for a present that is ready at `now`; `wait` says whether to sleep until
// `deadline` first. A little lateness is caught up, twelve periods of it are forgiven.
u64 next_deadline(u64 deadline, u64 now, u64 period, bool& wait);

void update_guest_video_pacing(); // follows a change of the guest's video standard
void sync_to_host_refresh(int force, int skip_throttle);
void apply_present_cadence();
void follow_frame_blending(); // there may be pictures between the game's own from now on, or none
void report_present_cadence();
void set_frame_unpaced(bool unpaced); // the display must not hold up hurried frames
u32 host_frame_unpaced();
bool driver_vsync_usable();
void timed_swap(void (*swap)()); // of the window; a driver that holds up the game loses its vertical sync
int host_is_wsl();               // its driver's vertical sync can't be trusted
void wait_until(u64 deadline);   // in performance-counter ticks
u64 pace_sleep_until(u64* deadline, double period_ms);

void present_hook(); // once per guest VBlank

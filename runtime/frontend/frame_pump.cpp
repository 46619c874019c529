// One function a step; frame_pump at the end is their order.
#include "frontend/frame_pump.h"

#include "base/host_services.h"
#include "config/host_choices.h"
#include "drive/cdrom.h"
#include "frontend/audio_feed.h"
#include "frontend/fast_forward.h"
#include "frontend/fps_readout.h"
#include "frontend/host_window.h"
#include "frontend/input/gamepads.h"
#include "frontend/input/host_actions.h"
#include "frontend/input/pad_capture.h"
#include "frontend/later_services.h"
#include "frontend/load_boost.h"
#include "frontend/movie_skip.h"
#include "frontend/pacing.h"
#include "frontend/presentation.h"
#include "gpu/display_aspect.h"
#include "ports/pads.h"
#include "processor/scheduler.h"
#include "reports/fatal_stop.h"
#include "reports/memory_samples.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>

#include <cstdlib>

bool low_latency_input = true;

void end_program(const char* origin) {
    if (origin) set_exit_origin(origin);
    exit(runtime_shutdown());
}

static void capture_input() {
    if (selfcheck_phase == 4 || selfcheck_phase == 5) return; // a recorded run is being replayed
    if (!headless_mode) return pad_capture_frame();
    u16 buttons = 0xFFFF;
    if (selfcheck_mash_input(&buttons)) return pad_apply_digital_input(buttons);
    for (u32 port = 0; port < 2; port++) pad_set_buttons(port, 0xFFFF);
}

static void pace(double speed) {
    if (guest_frame_period_ms > 0) pace_sleep_until(&present_pacer, guest_frame_period_ms / speed);
}

// Of frames that nobody waits for one in thirty is shown.
static bool one_in_thirty() {
    static u32 frames;
    return ++frames % 30 == 0;
}

static void pace_normal_frame() {
    if (pacing_frame_period_ms > 0) pace_sleep_until(&present_pacer, pacing_frame_period_ms);
    if (!low_latency_input || selfcheck_phase >= 3) return;
    SDL_UpdateGamepads();
    SDL_PumpEvents();
    capture_input();
}

// Waits as long as the frame's pace asks; answers whether it is to be shown.
static bool pace_frame(bool boosted, bool movie_skipped) {
    const FastForward forward = fast_forward_step();
    set_frame_unpaced(forward || boosted || movie_skipped);
    if (forward && fast_forward_speed() > 0) pace(fast_forward_speed());
    if (forward == FAST_FORWARD_SKIP) return false;
    if (boosted && !forward && load_acceleration.multiplier >= 2) pace(load_acceleration.multiplier);
    if (boosted || movie_skipped) return one_in_thirty();
    if (!forward) pace_normal_frame();
    return true;
}

void frame_pump() {
    restored_this_frame_clear();
    frame_number++;
    if (exit_requested) end_program(nullptr); // the signal's handler has named the origin
    memory_sample_tick();
    overlay_capture_frame_tick();
    overlay_autocompile_poll();
    if (!headless_mode) host_actions_step();
    capture_input();
    selfcheck_frame(0);
    if (!headless_mode) pad_drive_rumble();
    const bool replays = selfcheck_phase >= 3;
    if (!replays) cdrom_post_load_boost_tick();
    const bool boosted = load_boost_step(), movie_skipped = movie_skip_step();
    if (!replays) feed_audio(boosted, movie_skipped);
    fps_readout_frame();
    if (headless_mode) return widescreen_follow_game();
    sync_to_host_refresh(0, 0);
    if (pace_frame(boosted, movie_skipped)) present_frame();
}

// One function a step; frame_pump at the end is their order.
#include "frontend/frame_pump.h"

#include "base/host_services.h"
#include "drive/cdrom.h"
#include "frontend/audio_output.h"
#include "frontend/host_window.h"
#include "frontend/later_services.h"
#include "frontend/pacing.h"
#include "frontend/pad_capture.h"
#include "frontend/presentation.h"
#include "gpu/display_aspect.h"
#include "ports/pads.h"
#include "processor/scheduler.h"
#include "reports/fatal_stop.h"
#include "reports/memory_samples.h"
#include "sound/audio_stats.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>

#include <cstdlib>

bool low_latency_input = true;

[[noreturn]] static void end_program(const char* origin) {
    if (origin) set_exit_origin(origin);
    runtime_shutdown();
    exit(0);
}

static void handle_events() {
    for (SDL_Event event; SDL_PollEvent(&event);)
        if (event.type == SDL_EVENT_QUIT) end_program("sdl_window_close");
}

static void capture_input() {
    if (selfcheck_phase == 4 || selfcheck_phase == 5) return; // a recorded run is being replayed
    if (!headless_mode) return pad_capture_frame();
    u16 buttons = 0xFFFF;
    if (selfcheck_mash_input(&buttons)) return pad_apply_digital_input(buttons);
    for (u32 port = 0; port < 2; port++) pad_set_buttons(port, 0xFFFF);
}

static void feed_audio() {
    audio_set_event_frame((u32)frame_number);
    audio_feed_mode = AUDIO_PLAY;
    audio_pump(false);
}

static void pace_frame() {
    if (pacing_frame_period_ms > 0) pace_sleep_until(&present_pacer, pacing_frame_period_ms);
    if (!low_latency_input) return;
    SDL_UpdateGamepads();
    SDL_PumpEvents();
    capture_input();
}

void frame_pump() {
    restored_this_frame_clear();
    frame_number++;
    if (exit_requested) end_program(nullptr); // the signal's handler has named the origin
    memory_sample_tick();
    overlay_capture_frame_tick();
    overlay_autocompile_poll();
    if (!headless_mode) handle_events();
    capture_input();
    selfcheck_frame(0);
    cdrom_post_load_boost_tick();
    feed_audio();
    if (headless_mode) return widescreen_follow_game();
    sync_to_host_refresh(0, 0);
    pace_frame();
    present_frame();
}

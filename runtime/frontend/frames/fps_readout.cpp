#include "frontend/frames/fps_readout.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "base/osd.h"
#include "frontend/start/video_setup.h"
#include "frontend/window/host_window.h"
#include "gpu/gpu.h"

#include <SDL3/SDL_timer.h>

#include <cstdio>
#include <string>

static bool& is_on() {
    static bool on = env_flag("PSX_FPS_TELEMETRY", video.fps_counter);
    return on;
}

static struct {
    u64 start; // 0 = begin anew
    u64 frames, changes;
} measured;
static std::string title; // as it was before

void fps_readout_toggle() {
    is_on() = !is_on();
    measured = {};
    if (!is_on()) {
        if (sdl_window && !title.empty()) SDL_SetWindowTitle(sdl_window, title.c_str());
        osd_set_status(nullptr);
    }
    title.clear();
    osd_show_toast(is_on() ? "FPS readout on" : "FPS readout off", 1500);
}

static void report(double seconds) {
    const double frames = (double)(frame_number - measured.frames) / seconds;
    const double changes = (double)(gpu_display_start_change_count() - measured.changes) / seconds;
    const double game = changes > 0 ? changes : frames, speed = frames / (gpu_is_pal() ? 50.0 : 59.94);
    char text[256];
    if (sdl_window) {
        snprintf(text, sizeof text, "%s  [Game %.0f fps %.2fx]", title.c_str(), game, speed);
        SDL_SetWindowTitle(sdl_window, text);
        snprintf(text, sizeof text, "%.0f FPS", game);
        osd_set_status(text);
    }
    fprintf(stderr, "[FPS] game: %.1f fps (%.2fx) | frames: %llu\n", frames, speed,
            (unsigned long long)frame_number);
}

void fps_readout_frame() {
    if (!is_on()) return;
    const u64 now = SDL_GetPerformanceCounter();
    const double seconds = (double)(now - measured.start) / (double)SDL_GetPerformanceFrequency();
    if (measured.start && seconds < 1) return;
    if (sdl_window && title.empty()) title = SDL_GetWindowTitle(sdl_window);
    if (measured.start) report(seconds);
    measured = {now, frame_number, gpu_display_start_change_count()};
}

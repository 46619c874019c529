#include "frontend/frames/fps_readout.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "base/osd.h"
#include "frontend/frames/pacing.h"
#include "frontend/start/video_setup.h"
#include "frontend/window/host_window.h"
#include "frontend/window/window_title.h"
#include "gpu/gpu.h"
#include "gpu/opengl/blending.h"

#include <SDL3/SDL_timer.h>

#include <cstdio>

#include <fmt/format.h>

static bool& is_on() {
    static bool on = env_flag("PSX_FPS_TELEMETRY", video.fps_counter);
    return on;
}

static struct {
    u64 start; // 0 = begin anew
    u64 frames, changes;
} measured;

void fps_readout_restart() { measured = {}; }

void fps_readout_toggle() {
    is_on() = !is_on();
    fps_readout_restart();
    if (!is_on()) {
        title_set_frame_rate(nullptr);
        osd_set_status(nullptr);
    }
    osd_show_toast(is_on() ? "FPS readout on" : "FPS readout off", 1500);
}

// Pictures a second that the window shows between the game's own and with them; 0 = only the game's own.
static double display_rate() {
    if (!gl_frame_blending_active()) return 0;
    return video.frame_interpolation_fps > 0 ? video.frame_interpolation_fps : host_refresh_hz;
}

static void report(double seconds) {
    const double frames = (double)(frame_number - measured.frames) / seconds;
    const double changes = (double)(gpu_display_start_change_count() - measured.changes) / seconds;
    const double game = changes > 0 ? changes : frames, speed = frames / (gpu_is_pal() ? 50.0 : 59.94);
    if (sdl_window) {
        const double display = display_rate();
        const std::string more = display > 0 ? fmt::format(" | Display {:.0f} fps", display) : "";
        title_set_frame_rate(fmt::format("Game {:.0f} fps {:.2f}x{}", game, speed, more).c_str());
        osd_set_status((display > 0 ? fmt::format("{:.0f} FPS | Display {:.0f} FPS", game, display)
                                    : fmt::format("{:.0f} FPS", game))
                           .c_str());
    }
    fprintf(stderr, "[FPS] game: %.1f fps (%.2fx) | frames: %llu\n", frames, speed,
            (unsigned long long)frame_number);
}

void fps_readout_frame() {
    if (!is_on()) return;
    const u64 now = SDL_GetPerformanceCounter();
    const double seconds = (double)(now - measured.start) / (double)SDL_GetPerformanceFrequency();
    if (measured.start && seconds < 1) return;
    if (measured.start) report(seconds);
    measured = {now, frame_number, gpu_display_start_change_count()};
}

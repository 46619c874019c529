#include "frontend/frames/slow_processor.h"

#include "frontend/frames/pacing.h"
#include "frontend/start/video_setup.h"
#include "frontend/window/host_window.h"
#include "frontend/window/presentation.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "gpu/widescreen.h"

#include <SDL3/SDL_timer.h>
#include <SDL3/SDL_video.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <vector>

// Smooth scaling is the dearest step there; with two rows of the window or more for each of the picture's it
// is missed least.
static void make_picture_cheaper() {
    int height = 0;
    SDL_GetWindowSizeInPixels(sdl_window, nullptr, &height);
    if (video.antialiasing && height >= 2 * 240 * video.internal_scale) {
        video.antialiasing = false;
        printf("vantrel: the processor is too slow for the picture; now without smooth scaling\n");
        return;
    }
    if (video.internal_scale < 2) return;
    const std::vector<u16> vram(gpu_vram, gpu_vram + VRAM_WIDTH * VRAM_HEIGHT);
    active_backend->set_internal_scale(--video.internal_scale);
    active_backend->upload_rect(0, 0, VRAM_WIDTH, VRAM_HEIGHT, vram.data());
    widescreen_state_loaded();
    follow_display_aspect();
    printf("vantrel: the processor is too slow for the picture; now at %dx\n", video.internal_scale);
}

// Seconds that this thread has computed.
static double work_done() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return (double)time.tv_sec + (double)time.tv_nsec / 1e9;
}

static struct {
    u32 frames, late_frames;
    u64 start; // 0 = the first second begins
    double work, behind;
} followed;

void follow_processor_anew() { followed = {}; }

// Judged by the second. Where the game takes less than half of a processor's time, others make its frames
// late, and a coarser picture wouldn't help.
void follow_processor(bool late) {
    constexpr u32 FRAMES = 60;
    constexpr double PATIENCE = 0.15; // seconds that the game may fall behind
    if (!video.without_card) return;
    auto& [frames, late_frames, start, work_before, behind] = followed;
    late_frames += late;
    if (frames++ % FRAMES) return;
    const u64 now = SDL_GetPerformanceCounter();
    const double planned = FRAMES * pacing_frame_period_ms / 1000, work = work_done();
    const double taken = (double)(now - start) / (double)SDL_GetPerformanceFrequency();
    const bool too_much = start && late_frames > FRAMES * 3 / 4 && work - work_before > planned / 2;
    behind = too_much ? std::max(behind + taken - planned, 0.0) : 0;
    if (behind > PATIENCE) {
        make_picture_cheaper();
        behind = 0;
    }
    late_frames = 0, start = now, work_before = work;
}

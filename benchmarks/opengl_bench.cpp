// The OpenGL renderer: what a batch costs beside the triangles in it, and how often the race has to start a
// new one, bring drawn textures over, or read VRAM back.
#include "figures.h"

#include "gpu/gpu.h"
#include "gpu/opengl/batch.h"
#include "gpu/opengl/vram_copies.h"
#include "gpu/renderer_backend.h"
#include "support/opengl_context.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <string>

static u32 at(int x, int y) { return (u32)y << 16 | (x & 0xFFFF); }

// Processor time of all threads: Mesa's software driver draws with several.
static double triangle_seconds(bool one_a_batch) {
    constexpr int triangles = 2000;
    static const auto finish = (decltype(&glFinish))SDL_GL_GetProcAddress("glFinish");
    double best = 1e300;
    for (int round = 0; round < 20; round++) {
        const clock_t start = std::clock();
        for (int i = 0; i < triangles; i++) {
            const int x = i % 60 * 5, y = i / 60 * 7;
            for (const u32 word : {0x20406080u, at(x, y), at(x + 4, y), at(x, y + 4)}) gpu_write_gp0(word);
            if (one_a_batch) gl_flush_batch();
        }
        gl_flush_batch();
        finish();
        best = std::min(best, (double)(std::clock() - start) / CLOCKS_PER_SEC / triangles);
    }
    return best;
}

// The game program's own count, from a race of some seconds.
static void print_race() {
    FILE* run = popen(
        "cd " BUILD_FOLDER
        "/bin && PSX_RUNTIME_PERF_DIAG=1 SDL_VIDEO_DRIVER=offscreen SDL_AUDIO_DRIVER=dummy timeout 20 ./Pindle_Dashmire_Recompiled --renderer opengl --disc " BUILD_FOLDER
        "/sample/sample.cue",
        "r");
    char line[300];
    while (run && fgets(line, sizeof line, run)) {
        double batches, alone, packs, readbacks;
        if (sscanf(
                line,
                "vantrel: GL a frame: %lf batches, %lf of one blended primitive, %lf texture packs, %lf read-backs",
                &batches, &alone, &packs, &readbacks) != 4)
            continue;
        print_figure("opengl.race_batches", batches, "a frame");
        print_figure("opengl.race_blended_alone", alone, "a frame");
        print_figure("opengl.race_texture_packs", packs, "a frame");
        print_figure("opengl.race_read_backs", readbacks, "a frame");
    }
    if (run) pclose(run);
}

int main() {
    make_opengl_context();
    select_renderer_backend(1);
    gpu_init();
    if (!gl_init(opengl_host())) return 1;
    for (const u32 word : {0xE3000000u, 0xE4000000u | 511 << 10 | 1023}) gpu_write_gp0(word);
    const double within = triangle_seconds(false), alone = triangle_seconds(true);
    print_figure("opengl.triangle_in_a_batch", within * 1e6, "us");
    print_figure("opengl.batch_of_one", alone * 1e6, "us");
    print_figure("opengl.batch_over_triangle", alone / within, "");
    print_race();
}

// gpu_packets [--opengl] PACKETS VRAM [PICTURE.png [SCALE [MARGIN]]]: feeds the GPU a packet
// file and writes its 1024 x 512 pixels of 16 bits. The picture is what the display shows, drawn at SCALE
// times the resolution, with MARGIN more columns on each side.
#include "base/png.h"
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "support/opengl_context.h"
#include "support/packet_file.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

static bool write_display(const char* path, int scale, int margin) {
    DisplayGeometry display;
    get_display_geometry(&display);
    const int width = scale * (display.width + 2 * margin), height = scale * display.height;
    std::vector<u32> pixels((size_t)width * height);
    if (margin)
        active_backend->read_wide_rgba(pixels.data(), width * 4, display.x, display.y, display.height);
    else if (scale > 1)
        active_backend->read_scaled_rgba(pixels.data(), width * 4, display.x, display.y, display.width,
                                         display.height);
    else
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) pixels[(size_t)y * width + x] = display.read_argb(x, y);
    return write_png(path, pixels.data(), (u32)width, (u32)height);
}

int main(int count, char** arguments) {
    const bool opengl = count > 1 && !std::strcmp(arguments[1], "--opengl");
    if (opengl) count--, arguments++;
    if (count < 3) {
        std::fprintf(stderr, "usage: gpu_packets [--opengl] PACKETS VRAM [PICTURE.png [SCALE [MARGIN]]]\n");
        return 2;
    }
    const int scale = count > 4 ? std::atoi(arguments[4]) : 1,
              margin = count > 5 ? std::atoi(arguments[5]) : 0;
    if (opengl) {
        make_opengl_context();
        select_renderer_backend(1);
    }
    active_backend->set_internal_scale(scale);
    gpu_init();
    if (opengl && !gl_init(opengl_host())) return 1;
    if (margin) {
        active_backend->set_wide_surface(320 + 2 * margin, margin);
        active_backend->select_wide_surface(0);
    }
    if (!feed_packet_file(arguments[1])) return 1;

    gl_readback_vram();
    FILE* vram = std::fopen(arguments[2], "wb");
    const bool written = vram && std::fwrite(gpu_vram, sizeof gpu_vram, 1, vram) == 1;
    if (!vram || std::fclose(vram) || !written) {
        std::perror(arguments[2]);
        return 1;
    }
    if (count > 3 && !write_display(arguments[3], scale, margin)) {
        std::perror(arguments[3]);
        return 1;
    }
    return 0;
}

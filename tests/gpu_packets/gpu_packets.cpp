// gpu_packets PACKETS VRAM [PICTURE.png]: feeds the GPU little-endian u32 pairs {port (0 = GP0, 1 = GP1),
// word} and writes its 1024 x 512 pixels of 16 bits; on request also what the display shows.
#include "gpu/display.h"
#include "gpu/gpu.h"
#include "support/png.h"

#include <cstdio>
#include <vector>

static bool write_display(const char* path) {
    DisplayGeometry display;
    get_display_geometry(&display);
    std::vector<u32> pixels;
    for (int y = 0; y < display.height; y++)
        for (int x = 0; x < display.width; x++) pixels.push_back(display.read_argb(x, y));
    return write_png(path, pixels.data(), (u32)display.width, (u32)display.height);
}

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: gpu_packets PACKETS VRAM [PICTURE.png]\n");
        return 2;
    }
    FILE* packets = std::fopen(arguments[1], "rb");
    if (!packets) {
        std::perror(arguments[1]);
        return 1;
    }
    gpu_init();
    u32 pair[2];
    while (std::fread(pair, sizeof pair, 1, packets) == 1)
        if (pair[0])
            gpu_write_gp1(pair[1]);
        else
            gpu_write_gp0(pair[1]);
    std::fclose(packets);

    FILE* vram = std::fopen(arguments[2], "wb");
    const bool written = vram && std::fwrite(gpu_vram, sizeof gpu_vram, 1, vram) == 1;
    if (!vram || std::fclose(vram) || !written) {
        std::perror(arguments[2]);
        return 1;
    }
    if (count > 3 && !write_display(arguments[3])) {
        std::perror(arguments[3]);
        return 1;
    }
    return 0;
}

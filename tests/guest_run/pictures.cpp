#include "pictures.h"

#include "gpu/display.h"
#include "gpu/gpu.h"

#include <cstdlib>
#include <zlib.h>

// zlib's quickest, where the header's own compression takes longer than a short test.
static unsigned char* compress_quickly(unsigned char* data, int bytes, int* compressed_bytes, int) {
    uLongf room = compressBound((uLong)bytes);
    auto* compressed = (unsigned char*)malloc(room);
    compress2(compressed, &room, data, (uLong)bytes, Z_BEST_SPEED);
    *compressed_bytes = (int)room;
    return compressed;
}
#define STBIW_ZLIB_COMPRESS compress_quickly
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image_write.h>

#include <vector>

namespace {

template <typename PixelAt> void write_png(const std::string& path, int width, int height, PixelAt argb) {
    std::vector<u8> rgb;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            for (u32 shift : {16, 8, 0}) rgb.push_back((u8)(argb(x, y) >> shift));
    stbi_write_png(path.c_str(), width, height, 3, rgb.data(), width * 3);
}

} // namespace

void write_pictures(const std::string& folder) {
    write_png(folder + "/vram.png", VRAM_WIDTH, VRAM_HEIGHT, [](int x, int y) {
        const u32 pixel = gpu_vram[y * VRAM_WIDTH + x];
        return (pixel & 31) << 19 | (pixel >> 5 & 31) << 11 | (pixel >> 10 & 31) << 3;
    });
    DisplayGeometry display;
    get_display_geometry(&display);
    if (display.width <= 0 || display.height <= 0) return;
    write_png(folder + "/display.png", display.width, display.height,
              [&](int x, int y) { return display.display_off ? 0 : display.read_argb(x, y); });
}

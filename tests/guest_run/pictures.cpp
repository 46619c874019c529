#include "pictures.h"

#include "gpu/gpu.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image_write.h>

#include <vector>

void write_pictures(const std::string& folder) {
    std::vector<u8> rgb;
    for (u32 i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++)
        for (u32 shift : {0, 5, 10}) rgb.push_back((u8)((gpu_vram[i] >> shift & 31) * 255 / 31));
    stbi_write_png((folder + "/vram.png").c_str(), VRAM_WIDTH, VRAM_HEIGHT, 3, rgb.data(), VRAM_WIDTH * 3);
}

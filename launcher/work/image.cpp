#include "work/image.h"

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_ONLY_JPEG
#define STBI_NO_STDIO
#define STBI_MAX_DIMENSIONS 8192
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

#include <climits>

namespace cvf::hub {

bool DecodeImageRgba(const std::string& bytes, int* width, int* height, std::vector<uint8_t>* rgba) {
    int w, h, channels;
    if (bytes.size() > INT_MAX) return false;
    stbi_uc* pixels =
        stbi_load_from_memory((const stbi_uc*)bytes.data(), (int)bytes.size(), &w, &h, &channels, 4);
    if (!pixels) return false;
    rgba->assign(pixels, pixels + (size_t)w * (size_t)h * 4);
    stbi_image_free(pixels);
    *width = w;
    *height = h;
    return true;
}

} // namespace cvf::hub

#include "frontend/window/picture_file.h"

#include "base/file_content.h"
#include "base/jpeg_tables.h"

#include <climits>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_ONLY_JPEG
#define STBI_NO_STDIO
#define STBI_MAX_DIMENSIONS 16384
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

PictureFile load_picture(const std::filesystem::path& path) {
    PictureFile picture;
    int channels;
    const std::string file = file_content(path);
    if (file.size() > INT_MAX || !jpeg_tables_fit(file)) return {};
    stbi_uc* bytes = stbi_load_from_memory((const stbi_uc*)file.data(), (int)file.size(), &picture.width,
                                           &picture.height, &channels, 4);
    if (!bytes) return {};
    const size_t count = (size_t)picture.width * (size_t)picture.height;
    picture.pixels.reserve(count);
    for (const stbi_uc* p = bytes; p < bytes + 4 * count; p += 4)
        picture.pixels.push_back((u32)p[3] << 24 | (u32)p[0] << 16 | (u32)p[1] << 8 | p[2]);
    stbi_image_free(bytes);
    return picture;
}

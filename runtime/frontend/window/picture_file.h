// Pictures from files: the window's icon, the artwork beside the game.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <vector>

struct PictureFile {
    i32 width = 0, height = 0; // 0 when the file can't be read or holds no picture
    std::vector<u32> pixels;   // 0xAARRGGBB from the top
};
PictureFile load_picture(const std::filesystem::path& path);

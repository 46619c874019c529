// Writes pictures as PNG files, uncompressed: a screenshot must not hold up the game.
#pragma once

#include "base/types.h"

#include <string>

// Pixels are 0xAARRGGBB; the picture is opaque. False, and no file, when it can't be written whole.
bool write_png(const std::string& path, const u32* pixels, u32 width, u32 height);

// What the game shows, read out of the renderer as pixels that a window can take.
#pragma once

#include "base/types.h"

#include <vector>

struct DisplayGeometry;

struct Picture {
    i32 width, height; // pixels
    i32 rows;          // of the console's picture
    bool pillarboxed;  // keeps the shape of a 4:3 television, however wide the display
    bool two_dimensional;
    bool movie; // 24-bit colour
};

// Fills `pixels` (0xAARRGGBB), which only grows.
Picture read_picture(const DisplayGeometry& display, std::vector<u32>& pixels);

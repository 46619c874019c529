// What the game shows, read out of the renderer as pixels that a window can take.
#pragma once

#include "base/types.h"

#include <functional>
#include <vector>

struct DisplayGeometry;

struct Picture {
    i32 width, height; // pixels
    i32 rows;          // of the console's picture
    bool pillarboxed;  // keeps the shape of a 4:3 television, however wide the display
    bool two_dimensional;
    bool movie; // 24-bit colour
};

// Memory for pixels (0xAARRGGBB), row after row.
struct PixelRows {
    u32* first;
    i32 stride; // pixels from one row to the next
};
// Answers where a picture of that size goes. Only what it answered last holds one.
using PixelRoom = std::function<PixelRows(i32 width, i32 height)>;

Picture read_picture(const DisplayGeometry& display, const PixelRoom& room);
Picture read_picture(const DisplayGeometry& display, std::vector<u32>& pixels); // which only grow

// Movies begin black. For frames that are shown without being read: the next movie is a new one.
void watch_for_movie(bool colour24);

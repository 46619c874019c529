// What the pictures of both menus are drawn with. Everything is cut at the canvas's edges.
#pragma once

#include "base/types.h"

struct MenuCanvas {
    u32* pixels; // 0xAARRGGBB
    i32 width, height;

    void fill(i32 x, i32 y, i32 w, i32 h, u32 colour);
    void text(i32 x, i32 y, const char* text, u32 colour, i32 scale = 1); // 8 pixels a letter
    void picture(i32 x, i32 y, i32 w, i32 h, const u32* from, i32 from_width, i32 from_height);
};

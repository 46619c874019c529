// Pictures on the graphics card. Interface thread only.
#pragma once

#include <cstdint>
#include <functional>

namespace cvf::hub {

struct TextureRef {
    uint64_t texture = 0; // OpenGL's name; 0: no picture
    int32_t width = 0, height = 0;
};

using TextureCreateFn = TextureRef (*)(int width, int height, const void* rgba);

bool LoadGraphics(); // once, after the window has its context; false when that is too old
TextureRef CreateTexture(int width, int height, const void* rgba); // rows from the top, without gaps
void DestroyTexture(TextureRef& picture);

// The window's picture as it was drawn last, into a BMP file; before it is shown.
bool SaveScreenshot(const char* path, int width, int height);

// An empty picture of that size into which `draw` then draws; its rows come from the bottom.
TextureRef DrawIntoTexture(int width, int height, const std::function<void()>& draw);

void ClearWindow(int width, int height);

} // namespace cvf::hub

/*
 * Turns the GPU's state into PNG files at the moment of the call. The display is read pixel by
 * pixel at the console's resolution, VRAM is converted from its 15-bit words, and a third picture
 * comes from the renderer when it draws more finely. Nothing is kept between calls.
 */
#include "pictures.h"

#include "base/png.h"

#include "gpu/display.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include <vector>

void write_display(const std::string& path) {
    DisplayGeometry display;
    get_display_geometry(&display);
    if (display.width <= 0 || display.height <= 0) return;
    std::vector<u32> pixels;
    // A display that is switched off gives a black picture of the same size.
    for (int y = 0; y < display.height; y++)
        for (int x = 0; x < display.width; x++)
            pixels.push_back(display.display_off ? 0 : display.read_argb(x, y));
    write_png(path, pixels.data(), (u32)display.width, (u32)display.height);
}

void write_pictures(const std::string& folder) {
    std::vector<u32> pixels;
    for (int i = 0; i < VRAM_WIDTH * VRAM_HEIGHT; i++) {
        const u32 pixel = gpu_vram[i];
        // Red is in the lowest five bits of a VRAM word and goes to the top colour byte: 0x001F
        // becomes 0xF80000.
        pixels.push_back((pixel & 31) << 19 | (pixel >> 5 & 31) << 11 | (pixel >> 10 & 31) << 3);
    }
    write_png(folder + "/vram.png", pixels.data(), VRAM_WIDTH, VRAM_HEIGHT);
    write_display(folder + "/display.png");

    DisplayGeometry display;
    get_display_geometry(&display);
    const int scale = backend_call<&RendererBackend::get_internal_scale>();
    if (scale <= 1 || display.width <= 0 || display.height <= 0) return;
    // The picture grows in both directions: 320 by 240 at scale 2 needs 640 by 480 pixels, with
    // rows of 2560 bytes.
    pixels.resize((size_t)(display.width * display.height * scale * scale));
    backend_call<&RendererBackend::read_scaled_rgba>(pixels.data(), display.width * scale * 4, display.x,
                                                     display.y, display.width, display.height);
    write_png(folder + "/scaled.png", pixels.data(), (u32)(display.width * scale),
              (u32)(display.height * scale));
}

// present_packets PACKETS SCALE: draws packets with OpenGL and shows the picture in a window titled
// "Presentation". Each line of standard input changes something and shows the picture anew, which is answered
// with a line:
//   size WIDTH HEIGHT | aspect NUM DEN | stretch 0/1 | scanlines STRENGTH | gamma FACTOR | fxaa 0/1 | sharpen
//   AMOUNT upscaler KIND SHARPNESS | colours MODE | smooth 0/1 | bezel 0/1 | screenshot PATH
#include "base/screenshots.h"
#include "gpu/display.h"
#include "gpu/display_aspect.h"
#include "gpu/gpu.h"
#include "gpu/opengl/present_settings.h"
#include "gpu/opengl/presentation.h"
#include "gpu/renderer_backend.h"
#include "support/opengl_context.h"
#include "support/packet_file.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

static bool smooth;

static void show_bezel(bool on) {
    constexpr int WIDTH = 64, HEIGHT = 36;
    std::vector<u32> pixels;
    for (int i = 0; i < WIDTH * HEIGHT; i++)
        pixels.push_back((i / 4 + i / WIDTH / 4) % 2 ? 0xFF604020 : 0xFF302010);
    gl_set_bezel_image(on ? pixels.data() : nullptr, WIDTH, HEIGHT);
}

static void change(const std::string& what, const char* text, float a, float b) {
    const bool on = a != 0;
    if (what == "size") SDL_SetWindowSize(opengl_window, (int)a, (int)b), SDL_SyncWindow(opengl_window);
    if (what == "aspect") gl_set_display_aspect((int)a, (int)b);
    if (what == "stretch") gl_set_stretch(on);
    if (what == "scanlines") gl_set_scanlines(on, a);
    if (what == "gamma") gl_set_gamma(a);
    if (what == "fxaa") gl_set_fxaa(on);
    if (what == "sharpen") gl_set_sharpen(a);
    if (what == "upscaler") gl_set_upscaler((int)a, b);
    if (what == "colours") gpu_set_screen_filter((u32)a);
    if (what == "smooth") smooth = on;
    if (what == "bezel") show_bezel(on);
    if (what == "screenshot") screenshot_request(text);
}

int main(int count, char** arguments) {
    if (count != 3) return std::fprintf(stderr, "usage: present_packets PACKETS SCALE\n"), 2;
    make_opengl_context(640, 480, "x11", "Presentation");
    select_renderer_backend(1);
    active_backend->set_internal_scale(std::atoi(arguments[2]));
    gpu_init();
    if (!gl_init(opengl_host())) return 1;
    if (!feed_packet_file(arguments[1])) return 1;

    char line[600];
    while (std::fgets(line, sizeof line, stdin)) {
        char what[20] = "", text[512] = "";
        float b = 0;
        std::sscanf(line, "%19s %511s %f", what, text, &b);
        change(what, text, (float)std::atof(text), b);
        for (SDL_Event event; SDL_PollEvent(&event);) {
        }
        DisplayGeometry display;
        get_display_geometry(&display);
        gl_present_display(display.x, display.y, display.width, display.height, smooth, 0);
        SDL_WarpMouseGlobal(0, 0); // asks the X server for an answer, so it has shown the picture by then
        std::printf("shown\n");
        std::fflush(stdout);
    }
    gl_shutdown();
}

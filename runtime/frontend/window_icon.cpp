// The window's icon, a PNG that comes with the program.
#include "frontend/window_icon.h"

#include "base/data_files.h"

#include <SDL3/SDL_surface.h>
#include <SDL3/SDL_video.h>

#include <cstdio>

#define STB_IMAGE_IMPLEMENTATION
#define STBI_ONLY_PNG
#define STB_IMAGE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

void load_window_icon(SDL_Window* window, const char* program_path) {
    const std::filesystem::path folder = executable_dir(program_path);
    std::error_code error;
    for (const char* name : {"assets/vantrel.png", "vantrel.png", "../assets/vantrel.png"}) {
        if (!std::filesystem::is_regular_file(folder / name, error)) continue;
        int width, height, channels;
        stbi_uc* pixels = stbi_load((folder / name).c_str(), &width, &height, &channels, 4);
        if (!pixels) return;
        SDL_Surface* icon = SDL_CreateSurfaceFrom(width, height, SDL_PIXELFORMAT_RGBA32, pixels, width * 4);
        SDL_SetWindowIcon(window, icon);
        SDL_DestroySurface(icon);
        stbi_image_free(pixels);
        return;
    }
}

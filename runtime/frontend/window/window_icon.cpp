// The window's icon, a PNG that comes with the program.
#include "frontend/window/window_icon.h"

#include "base/data_files.h"
#include "frontend/window/picture_file.h"

#include <SDL3/SDL_surface.h>
#include <SDL3/SDL_video.h>

void load_window_icon(SDL_Window* window, const char* program_path) {
    const std::filesystem::path folder = executable_dir(program_path);
    std::error_code error;
    for (const char* name : {"assets/vantrel.png", "vantrel.png", "../assets/vantrel.png"}) {
        if (!std::filesystem::is_regular_file(folder / name, error)) continue;
        PictureFile picture = load_picture(folder / name);
        if (!picture.width) return;
        SDL_Surface* icon = SDL_CreateSurfaceFrom(picture.width, picture.height, SDL_PIXELFORMAT_ARGB8888,
                                                  picture.pixels.data(), picture.width * 4);
        SDL_SetWindowIcon(window, icon);
        SDL_DestroySurface(icon);
        return;
    }
}

// Messages and paths that the rest of the program needs of its host.
#include "frontend/host_services.h"

#include <SDL3/SDL_messagebox.h>

#include <cstdio>
#include <cstdlib>

namespace fs = std::filesystem;

std::string executable_folder;
u8 headless_mode;
u64 frame_number;
u32 present_slow_count;
i32 present_vsync_disabled;

void show_message(const char* title, const char* text) {
    fprintf(stderr, "%s: %s\n", title, text);
    if (!headless_mode) SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_WARNING, title, text, nullptr);
}

fs::path absolute_path(const fs::path& path, std::error_code& error) {
    error.clear();
    return path.has_root_directory() ? path : fs::absolute(path, error);
}

// An AppImage's own files lie in a read-only mount; the player's lie beside the AppImage.
fs::path executable_dir(const char* program_path) {
    const char* candidates[] = {getenv("APPIMAGE"), program_path};
    for (const char* candidate : candidates) {
        if (!candidate || !*candidate) continue;
        std::error_code error;
        fs::path path = absolute_path(candidate, error);
        if (!error) return path.parent_path();
    }
    return ".";
}

fs::path find_file_upward(const fs::path& start, const fs::path& name) {
    std::error_code error;
    fs::path folder = absolute_path(start, error);
    if (error) folder = fs::current_path(error);
    if (!fs::is_directory(folder, error)) folder = folder.parent_path();
    for (;; folder = folder.parent_path()) {
        if (fs::exists(folder / name, error)) return folder;
        if (folder == folder.parent_path()) return {};
    }
}

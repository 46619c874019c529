// What the rest of the program needs of its host.
#include "base/host_services.h"

#include <SDL3/SDL_messagebox.h>

#include <cstdio>

std::string executable_folder;
u8 headless_mode;
u64 frame_number;
u32 present_slow_count;
i32 present_vsync_disabled;

void show_message(const char* title, const char* text) {
    fprintf(stderr, "%s: %s\n", title, text);
    if (!headless_mode) SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_WARNING, title, text, nullptr);
}

// What the rest of the program needs of its host.
#include "base/host_services.h"

#include <cstdio>

std::string executable_folder;
u8 headless_mode;
u64 frame_number;
u32 present_slow_count;
i32 present_vsync_disabled;

u32 messages_shown;
void (*message_window)(const char* title, const char* text, int is_warning);

// The window is as wide as its longest line. Paths have no spaces: they break at a slash.
std::string wrap_lines(std::string_view text, size_t columns) {
    std::string wrapped;
    size_t column = 0, space = 0, slash = 0; // where the line may break: after these many bytes of `wrapped`
    for (const char c : text) {
        if (c == '\n') {
            column = space = slash = 0;
        } else if (((u8)c & 0xC0) != 0x80 &&
                   column++ == columns) { // the bytes of one character stay together
            const size_t at = space ? space : slash ? slash : wrapped.size();
            const size_t moved = wrapped.size() - at;
            wrapped.insert(at, 1, '\n');
            column = moved + 1;
            space = slash = 0;
        }
        wrapped += c;
        if (c == ' ') space = wrapped.size();
        if (c == '/') slash = wrapped.size();
    }
    return wrapped;
}

void show_message(const char* title, const char* text) {
    fprintf(stderr, "%s: %s\n", title, text);
    messages_shown++;
    if (!headless_mode && message_window) message_window(title, wrap_lines(text, 90).c_str(), 1);
}

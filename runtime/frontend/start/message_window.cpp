#include "frontend/start/message_window.h"

#include "base/host_services.h"

#include <SDL3/SDL_messagebox.h>

void show_messages_in_windows() {
    message_window = [](const char* title, const char* text, int is_warning) {
        SDL_ShowSimpleMessageBox(is_warning ? SDL_MESSAGEBOX_WARNING : SDL_MESSAGEBOX_INFORMATION, title,
                                 text, nullptr);
    };
}

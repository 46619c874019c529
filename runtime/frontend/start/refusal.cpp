// The last word of a start-up that can't go on.
#include "base/host_services.h"
#include "frontend/start/startup.h"

#include <cstdio>

#include <unistd.h>

u32 messages_before_step;

int refuse(const std::string& line, const std::string& explanation) {
    fprintf(stderr, "vantrel: %s\n", line.c_str());
    if (messages_shown == messages_before_step && !headless_mode && !isatty(STDERR_FILENO))
        show_message("The game can't start", (explanation.empty() ? line : explanation).c_str());
    return 1;
}

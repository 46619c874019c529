// What the machine asks of its host: the frame count, messages to the player, and its folder.
#pragma once

#include "base/types.h"

#ifdef __cplusplus
#include "base/data_files.h"

#include <string>

extern std::string executable_folder; // empty until start-up has set it

std::string wrap_lines(std::string_view text, size_t columns);
#endif

C_LINKAGE_BEGIN

extern u8 headless_mode; // no message boxes; their text still goes to standard error
extern u64 frame_number; // host frames; advanced by the frame pump alone

// Kept by the presenter for the reports.
extern u32 present_slow_count;
extern i32 present_vsync_disabled;

// Opens a window with a message and waits until it is closed; null = this program has none.
extern void (*message_window)(const char* title, const char* text, int is_warning);
// On standard error, and in a window unless headless. Long lines are broken.
void show_message(const char* title, const char* text);
extern u32 messages_shown;

C_LINKAGE_END

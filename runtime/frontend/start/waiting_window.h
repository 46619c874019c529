#pragma once

#include <string>

// A small window for what takes long before the game has one of its own: a text, and how much is done (0 to
// 1). False when the player has closed it. Without a display there is none.
bool show_waiting_window(const std::string& title, const std::string& text, double done);
void close_waiting_window();

#pragma once

#include <string>

// vram.png: all of VRAM as 15-bit colours. display.png: what a television would show. scaled.png: the same as
// finely as it was drawn, when that is finer.
void write_pictures(const std::string& folder);
void write_display(const std::string& path);

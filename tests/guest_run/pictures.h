#pragma once

#include <string>

// vram.png: all of VRAM as 15-bit colours. display.png: what a television would show.
void write_pictures(const std::string& folder);

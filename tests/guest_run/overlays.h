// What the game loads while it runs, as the game program treats it: captured into a folder, and run natively
// from the libraries in the folder's cache.
#pragma once

#include <filesystem>

void overlays_start(const std::filesystem::path& folder, const std::filesystem::path& description);
void overlays_finish(); // writes what was captured

// What runs as code, or says which files are written, must come from the player or the system. On a shared
// computer others may have put it there.
#pragma once

#include <filesystem>

bool is_somebody_elses(const std::filesystem::path& path); // what isn't there is nobody's

// Makes a folder for such files, closed to others. False: it is there already, and somebody else's.
bool claim_folder(const std::filesystem::path& folder);

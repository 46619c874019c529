// A file of the player's that can't be understood would be ignored at every start and never be written again.
// It is renamed to FILE.bad, and the player is told.
#pragma once

#include <filesystem>
#include <string>

// `lost` says what is ignored now, `remedy` how it comes back; between them the message names the file. False
// when it had to stay where it was.
bool set_file_aside(const std::filesystem::path& path, const char* title, const std::string& lost,
                    const std::string& remedy);

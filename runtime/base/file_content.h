// Reads a file as a whole.
#pragma once

#include <filesystem>
#include <string>

// Empty when it is no regular file or can't be read to its end; never throws.
std::string file_content(const std::filesystem::path& path);

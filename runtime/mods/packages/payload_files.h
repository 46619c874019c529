// Files that a package brings along: their paths, as a manifest may name them, and their content.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

// Whether the path stays inside the folder that it is joined to.
bool is_safe_relative_path(const std::string& text);

bool is_sha256_text(const std::string& text); // 64 lower-case digits

// A regular file of up to 256 MiB.
bool read_file_bytes(const std::filesystem::path& path, std::vector<u8>& bytes, std::string& error);

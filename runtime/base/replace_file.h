// Saves a file so that a crash, a full disk or a power cut leaves either the old content or the new one.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Answers why it failed, empty on success; the old file is untouched then.
// Without `flush` only a power cut can still lose it, until the caller has flushed the file.
// `rights` are the new file's, as in 0755; without any it keeps those of the old one.
std::string replace_file(const std::filesystem::path& path, std::string_view content, bool flush = true,
                         unsigned rights = 0);

// What programs that were killed while they saved have left beside the file.
void remove_unfinished_copies(const std::filesystem::path& path);

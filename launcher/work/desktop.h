// What the launcher asks of the player's desktop: choosing files, showing folders and addresses.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace cvf {

struct FileFilter {
    std::string name;     // "PlayStation disc images"
    std::string patterns; // "*.cue *.bin", also with semicolons between them
};

// Both wait for the player, so they belong on a thread. Empty when cancelled, which `cancelled` does from
// here; nothing when this desktop has no such window.
std::optional<std::string> OpenFileDialog(const std::string& title, const std::vector<FileFilter>& filters,
                                          const std::function<bool()>& cancelled = {});
std::optional<std::string> OpenFolderDialog(const std::string& title);

// These don't wait; false: this desktop has no program for it. A file's folder is shown; only addresses of
// web pages and of Steam are opened.
bool OpenFolder(const std::string& path);
bool OpenUrl(const std::string& address);

// The first line that a program prints. `ran` tells whether it gave an answer at all (status 0, or
// 1 for "cancelled", also when it was ended by `cancelled`).
std::string RunCommandLine(const std::vector<std::string>& arguments, bool* ran,
                           const std::function<bool()>& cancelled = {});

} // namespace cvf

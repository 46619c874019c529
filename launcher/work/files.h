// Small file operations that never throw: they answer null, -1, false or a sentence for the player.
#pragma once

#include "work/task.h"

#include <cstdio>
#include <string>
#include <string_view>

namespace cvf {

FILE* OpenFile(const std::string& path, const char* mode);       // not inherited by other programs
long long FileSize(const std::string& path);                     // -1 for what is no readable regular file
bool RemoveFile(const std::string& path);                        // true when something was removed
bool RenameFile(const std::string& from, const std::string& to); // replaces `to`
std::string AbsolutePath(const std::string& path);               // as it is when that fails
bool IsSafeRelativePath(std::string_view path); // joined to a folder, it stays below it on every system

// Copies through TO.part, so that `to` is the old file or the whole copy, flushed to the disk. Reports bytes
// to the task; answers "Cancelled." when the task was asked to stop.
std::string CopyFileWithProgress(Task& task, const std::string& from, const std::string& to);

} // namespace cvf

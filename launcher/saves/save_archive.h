// Archives of a folder of saves: written as zip, read as zip or as tar, which earlier versions wrote under
// the name of a zip.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace cvf {

using PathFilter = std::function<bool(const std::filesystem::path&)>; // of a path relative to the folder

// The files that the filter takes, relative to the folder; nothing when a part of it can't be read.
std::optional<std::vector<std::filesystem::path>> FilesBelow(const std::filesystem::path& folder,
                                                             const PathFilter& filter);

bool WriteZip(int file, const std::filesystem::path& folder, const std::vector<std::filesystem::path>& paths);

// Unpacks into an empty folder and flushes each file. False unless the archive is whole and has only files
// and folders, all of them inside.
bool UnpackArchive(const std::string& archive, const std::filesystem::path& folder, const PathFilter& filter);

} // namespace cvf

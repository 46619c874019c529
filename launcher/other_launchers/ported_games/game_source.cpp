#include "other_launchers/ported_games/game_source.h"

#include "other_launchers/ported_games/console_numbers.h"
#include "other_launchers/ported_games/copy_stream.h"
#include "other_launchers/ported_games/stfs_package.h"
#include "other_launchers/ported_games/xex.h"
#include "work/files.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <system_error>
#include <vector>

namespace cvf::hub {

namespace fs = std::filesystem;

static const uint32_t game_content = 0x000D0000;
static const long long smallest_package = 40960;
static const int search_depth = 4; // folders below the one that was chosen

uint32_t PackageTitleId(const fs::path& file) {
    uint8_t header[1024];
    std::ifstream package(file, std::ios::binary);
    if (!package.read((char*)header, sizeof header)) return 0;
    const bool known =
        memcmp(header, "CON ", 4) == 0 || memcmp(header, "PIRS", 4) == 0 || memcmp(header, "LIVE", 4) == 0;
    return known && BigEndian(header + 0x344, 4) == game_content ? BigEndian(header + 0x360, 4) : 0;
}

uint32_t XexTitleId(const fs::path& file) {
    std::ifstream program(file, std::ios::binary);
    const long long size = FileSize(file.string());
    return program && size > 0 ? ReadXexTitleId(program, (uint64_t)size) : 0;
}

static GameSource SourceOfFile(const fs::path& file) {
    if (IsDefaultXex(file.filename().string()))
        return {file.parent_path().generic_string(), GameFolder, XexTitleId(file)};
    return {file.generic_string(), PackageFile, PackageTitleId(file)};
}

GameSource FindGameSource(const std::string& path, uint32_t wanted) {
    std::error_code error;
    if (fs::is_regular_file(path, error)) {
        const GameSource source = SourceOfFile(path);
        return source.title_id ? source : GameSource();
    }
    const fs::path program = fs::path(path) / "default.xex";
    GameSource other = {"", PackageFile, XexTitleId(program)};
    if (other.title_id == wanted && wanted) return {fs::path(path).generic_string(), GameFolder, wanted};
    fs::recursive_directory_iterator entry(path, fs::directory_options::skip_permission_denied, error);
    for (const fs::recursive_directory_iterator end; !error && entry != end; entry.increment(error)) {
        if (entry.depth() >= search_depth) entry.disable_recursion_pending();
        std::error_code unknown;
        if (!entry->is_regular_file(unknown)) continue;
        const fs::path& file = entry->path();
        const bool may_be_package = !file.has_extension() && FileSize(file.string()) >= smallest_package;
        if (!may_be_package && !IsDefaultXex(file.filename().string())) continue;
        const GameSource source = SourceOfFile(file);
        if (source.title_id == wanted && wanted) return source;
        if (!other.title_id) other.title_id = source.title_id;
    }
    return other;
}

struct FolderFiles {
    std::vector<fs::path> folders, files; // below the source
    long long size = 0;                   // bytes
};

// The destination may lie in the source, when that is the whole home folder.
static std::string ListFolder(const Task& task, const fs::path& source, const fs::path& destination,
                              FolderFiles& list) {
    std::error_code error, unknown;
    fs::recursive_directory_iterator entry(source, error);
    for (const fs::recursive_directory_iterator end; !error && entry != end; entry.increment(error)) {
        if (task.cancel) return "Cancelled.";
        const fs::path name = entry->path().lexically_relative(source);
        if (entry->is_directory(unknown)) {
            if (fs::equivalent(entry->path(), destination, unknown))
                entry.disable_recursion_pending();
            else
                list.folders.push_back(name);
        } else if (entry->is_regular_file(unknown)) {
            list.files.push_back(name);
            list.size += (long long)entry->file_size(unknown);
        }
    }
    return error ? "Could not read the folder: " + error.message() : "";
}

static std::string CopyFolder(Task& task, const fs::path& source, const fs::path& destination) {
    FolderFiles list;
    const std::string failure = ListFolder(task, source, destination, list);
    if (!failure.empty()) return failure;
    task.done = 0;
    task.total = list.size;
    std::error_code error; // the files in it tell the player
    for (const fs::path& folder : list.folders) fs::create_directories(destination / folder, error);
    for (const fs::path& name : list.files) {
        const fs::path from = source / name;
        errno = 0;
        std::ifstream file(from, std::ios::binary);
        const CopyEnd end = file ? CopyStream(task, file, fs::file_size(from, error), destination / name)
                                 : CopyEnd::SourceEnded;
        if (end == CopyEnd::Cancelled) return "Cancelled.";
        if (end != CopyEnd::Whole)
            return "Could not copy " + name.filename().string() + ": " +
                   (errno ? std::string(strerror(errno)) : "the file ended early");
    }
    return "";
}

static std::string ExtractPackage(Task& task, const std::string& path, const std::string& destination) {
    stfs::StfsPackage package;
    std::string failure;
    if (!package.Open(path, &failure)) return "The package could not be read: " + failure;
    const auto progress = [&](const stfs::StfsEntry&, uint64_t done, uint64_t total) {
        task.done = (long long)done;
        task.total = (long long)total;
        return !task.cancel;
    };
    const bool extracted = package.ExtractAll(destination, progress, &failure);
    if (task.cancel) return "Cancelled.";
    return extracted ? "" : "The package could not be extracted: " + failure;
}

std::string InstallGameSource(Task& task, const GameSource& source, const std::string& destination) {
    return source.kind == GameFolder ? CopyFolder(task, source.path, destination)
                                     : ExtractPackage(task, source.path, destination);
}

} // namespace cvf::hub

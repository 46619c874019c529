#include "install/game_program.h"

#include "install/install_lock.h"
#include "work/files.h"
#include "work/game_folders.h"

#include "base/checksums.h"
#include "base/replace_file.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>

namespace cvf::hub {

namespace fs = std::filesystem;

static const char* const list_name = "/files.txt";

struct ListedFile {
    std::string digest;
    long long size;
    bool operator==(const ListedFile&) const = default;
};
using FileTable = std::map<std::string, ListedFile>; // by path

static std::string ReadText(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

static bool IsPlayersOwn(const std::string& path) {
    static const char* const names[] = {"settings.toml", "input.ini",       "keybinds.ini",
                                        "cache",         "saves",           "overlay_captures.json",
                                        "logs",          "mods/state.toml", "overlay_captures.json.d"};
    return std::any_of(std::begin(names), std::end(names),
                       [&](const std::string& name) { return path == name || path.starts_with(name + "/"); });
}

static FileTable ParseList(const std::string& text) {
    FileTable files;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        ListedFile file;
        std::string path;
        if (words >> file.digest >> file.size && std::getline(words >> std::ws, path) &&
            IsSafeRelativePath(path) && !IsPlayersOwn(path))
            files[path] = file;
    }
    return files;
}

static std::string CopyProgramFile(const std::string& from, const std::string& to, const ListedFile& file) {
    std::error_code error;
    fs::create_directories(fs::path(to).parent_path(), error);
    const std::string fresh = to + ".new";
    Task task;
    std::string failure = CopyFileWithProgress(task, from, fresh);
    if (failure.empty() && sha256_of_file(fresh) != file.digest)
        failure = "The launcher's own files are damaged. Please install the launcher again.";
    if (failure.empty()) {
        fs::permissions(fresh, fs::status(from, error).permissions() | fs::perms::owner_write, error);
        if (error || !RenameFile(fresh, to)) failure = "Cannot write to " + to;
    }
    if (!failure.empty()) RemoveFile(fresh);
    return failure;
}

static bool IsInPlace(const std::string& folder, const FileTable& brought,
                      const FileTable::value_type& file) {
    const auto before = brought.find(file.first);
    return before != brought.end() && before->second == file.second &&
           FileSize(folder + "/" + file.first) == file.second.size;
}

ProgramState CompareGameProgram(const std::string& package, const std::string& folder) {
    const std::string list = ReadText(package + list_name), old_list = ReadText(folder + list_name);
    const FileTable files = ParseList(list);
    if (files.empty()) return ProgramState::Current; // nothing that could be brought
    const bool whole = std::all_of(files.begin(), files.end(),
                                   [&](const auto& file) { return IsInPlace(folder, files, file); });
    if (list == old_list) return whole ? ProgramState::Current : ProgramState::Missing;
    return ProgramState::Differs;
}

ProgramState CompareGameProgram(const GameInfo& game, const DiscVariant& variant) {
    if (FileSize(VariantExePath(game, variant)) < 0) return ProgramState::Missing;
    return CompareGameProgram(PackagedGameDir(game, variant), VariantDir(game, variant));
}

std::string BringGameProgram(const std::string& package, const std::string& folder) {
    const std::string list = ReadText(package + list_name), old_list = ReadText(folder + list_name);
    const FileTable files = ParseList(list), old_files = ParseList(old_list);
    for (const auto& file : files) {
        if (IsInPlace(folder, old_files, file)) continue;
        const std::string& path = file.first;
        const std::string failure = CopyProgramFile(package + "/" + path, folder + "/" + path, file.second);
        if (!failure.empty()) return failure;
    }
    if (files.empty() || list == old_list) return "";
    for (const auto& [path, file] : old_files)
        if (!files.contains(path)) RemoveFile(folder + "/" + path);
    return replace_file(folder + list_name, list).empty() ? "" : "The game folder could not be written.";
}

std::string BringGameProgram(const GameInfo& game, const DiscVariant& variant) {
    const InstallLock lock(GameFilesDir(game));
    if (lock.HeldByAnother()) return another_launcher_installs;
    const std::string failure = BringGameProgram(PackagedGameDir(game, variant), VariantDir(game, variant));
    if (failure.empty() && FileSize(VariantExePath(game, variant)) < 0)
        return "This launcher has no game program for the " + std::string(variant.region) + " disc.";
    return failure;
}

} // namespace cvf::hub

#include "install/game_program.h"

#include "install/install_lock.h"
#include "updates/install_archive.h"
#include "updates/install_files.h"
#include "updates/versions.h"
#include "work/files.h"
#include "work/game_folders.h"

#include "base/file_content.h"

namespace cvf::hub {

namespace fs = std::filesystem;

static const char* const list_name = "files.txt";

// The game's folder as something that updates keep up to date.
static UpdaterConfig FolderUpdates(const std::string& folder) {
    UpdaterConfig updates;
    updates.install_dir = folder;
    updates.files_list = list_name;
    updates.keep = {"settings.toml", "input.ini",       "keybinds.ini",
                    "cache",         "saves",           "overlay_captures.json",
                    "logs",          "mods/state.toml", "overlay_captures.json.d"}; // the player's own
    return updates;
}

static std::string ReadList(const std::string& folder) { return file_content(folder + "/" + list_name); }

// A file of a list that was brought is known to be right: only its size is looked at again.
static std::vector<std::string> MissingFiles(const std::string& folder, const FileList& list,
                                             const FileList& brought, const KeepList& keep) {
    std::vector<std::string> missing;
    for (const FileListEntry& entry : list.Entries()) {
        const FileListEntry* before = brought.FindWritten(entry.path);
        const bool in_place = before && before->path == entry.path && before->sha256 == entry.sha256 &&
                              FileSize(folder + "/" + entry.path) == (long long)entry.size;
        if (!in_place && !keep.Covers(entry.path)) missing.push_back(entry.path);
    }
    return missing;
}

static bool IsNewer(const FileList& one, const FileList& other) {
    return !one.version.empty() && !other.version.empty() && CompareVersions(one.version, other.version) > 0;
}

ProgramState CompareGameProgram(const std::string& package, const std::string& folder, bool newer_stays) {
    const std::string text = ReadList(package), installed_text = ReadList(folder);
    if (text.empty()) return ProgramState::Current; // nothing that could be brought
    const FileList installed = ParseFileList(installed_text).value_or(FileList());
    const bool stays = newer_stays && IsNewer(installed, ParseFileList(text).value_or(FileList()));
    if (text != installed_text && !stays) return ProgramState::Differs;
    const KeepList keep = UpdateKeepList(FolderUpdates(folder));
    return MissingFiles(folder, installed, installed, keep).empty() ? ProgramState::Current
                                                                    : ProgramState::Missing;
}

ProgramState CompareGameProgram(const GameInfo& game, const DiscVariant& variant, bool newer_stays) {
    if (FileSize(VariantExePath(game, variant)) < 0) return ProgramState::Missing;
    return CompareGameProgram(PackagedGameDir(game, variant), VariantDir(game, variant), newer_stays);
}

std::string BringGameProgram(const std::string& package, const std::string& folder) {
    const std::string damaged = "The launcher's own files are damaged. Please install the launcher again.";
    const UpdaterConfig updates = FolderUpdates(folder);
    RemoveUpdateLeftovers(updates);
    const std::string text = ReadList(package), old_text = ReadList(folder);
    const std::optional<FileList> list = ParseFileList(text);
    if (!list) return damaged;
    const FileList brought = ParseFileList(old_text).value_or(FileList());
    const KeepList keep = UpdateKeepList(updates);
    std::vector<std::string> paths = MissingFiles(folder, *list, brought, keep);
    for (const std::string& path : paths)
        if (!MatchesEntry(fs::path(package) / path, *list->FindWritten(path))) return damaged;
    if (text != old_text) paths.push_back(list_name); // last: from then on it is the new program
    if (text.empty() || paths.empty()) return "";
    const InstallFilesResult result = InstallFiles(package, folder, paths, {});
    if (result.status == InstallFilesStatus::Ok) RetireFiles(folder, brought, *list, keep, {});
    if (result.DiskIsFull() && old_text.empty())
        return "Your disc is installed, but the disk is full: the game program doesn't fit.";
    return InstallFailureText(result);
}

std::string BringGameProgram(const GameInfo& game, const DiscVariant& variant) {
    const InstallLock lock(GameFilesDir(game));
    if (lock.HeldByAnother()) return another_launcher_installs;
    const std::string failure = BringGameProgram(PackagedGameDir(game, variant), VariantDir(game, variant));
    if (failure.empty() && FileSize(VariantExePath(game, variant)) < 0)
        return "This launcher has no game program for the " + std::string(variant.region) + " disc.";
    return failure;
}

bool IsProgramInPlace(const GameInfo& game, const DiscVariant& variant) {
    const InstallLock lock(GameFilesDir(game));
    return !lock.HeldByAnother() && FileSize(VariantExePath(game, variant)) >= 0;
}

void SettleGameProgram(const GameInfo& game, const DiscVariant& variant) {
    const InstallLock lock(GameFilesDir(game));
    if (!lock.HeldByAnother()) RemoveUpdateLeftovers(FolderUpdates(VariantDir(game, variant)));
}

} // namespace cvf::hub

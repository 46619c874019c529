// An update installs its list of files last, and clears the previous one away last. So the list's staged copy
// tells of an update that isn't in place, the previous list of one that is. Without them, all that stands
// beside the files is the player's.
#include "updates/install_archive.h"

#include "base/checksums.h"

namespace cvf {

namespace fs = std::filesystem;

static fs::path WithSuffix(fs::path path, const char* suffix) { return path += suffix; }

static bool Exists(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

static void Remove(const fs::path& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
}

static void Remove(const fs::path& folder, const FileListEntry& entry, const char* suffix) {
    Remove(WithSuffix(folder / entry.path, suffix));
}

// What the lists before and after an update have alike it didn't touch: a copy beside it is the player's.
static std::vector<FileListEntry> ReplacedFiles(const FileList& before, const FileList& after,
                                                const KeepList& keep) {
    std::vector<FileListEntry> replaced;
    for (const FileListEntry& entry : after.Entries()) {
        const FileListEntry* previous = before.FindWritten(entry.path);
        const bool same = previous && previous->size == entry.size && previous->sha256 == entry.sha256;
        if (!same && !keep.Covers(entry.path)) replaced.push_back(entry);
    }
    return replaced;
}

static void PutMissingBack(const fs::path& target) {
    std::error_code ignored;
    if (!Exists(target) && Exists(WithSuffix(target, ".old"))) PutOldBack(target, ignored);
}

// A second name of the installed file, or a copy of it.
static bool IsSpare(const fs::path& old, const fs::path& target) {
    std::error_code error;
    if (fs::equivalent(old, target, error)) return true;
    return fs::is_regular_file(old, error) && fs::is_regular_file(target, error) &&
           fs::file_size(old, error) == fs::file_size(target, error) &&
           sha256_of_file(old) == sha256_of_file(target);
}

// What the update had put in place already gives way to what stood there.
static void UndoBrokenUpdate(const fs::path& folder, const std::vector<FileListEntry>& replaced) {
    std::error_code ignored;
    for (const FileListEntry& entry : replaced) {
        const fs::path target = folder / entry.path, old = WithSuffix(target, ".old");
        PutMissingBack(target);
        if (Exists(old) && MatchesEntry(target, entry)) PutOldBack(target, ignored);
        if (Exists(old) && IsSpare(old, target)) Remove(old);
        Remove(folder, entry, ".new");
    }
}

// Files that couldn't be removed were moved aside.
static void RemoveRetired(const fs::path& folder, const FileList& retired, const FileList& installed,
                          const KeepList& keep) {
    for (const FileListEntry& entry : retired.Entries())
        if (!installed.Find(entry.path) && !keep.Covers(entry.path) && !Exists(folder / entry.path) &&
            MatchesEntry(WithSuffix(folder / entry.path, ".old"), entry))
            Remove(folder, entry, ".old");
}

void RemoveUpdateLeftovers(const UpdaterConfig& config) {
    if (config.install_dir.empty() || config.files_list.empty()) return;
    const fs::path folder = config.install_dir, list = folder / config.files_list;
    const fs::path staged_list = WithSuffix(list, ".new"), old_list = WithSuffix(list, ".old");
    const KeepList keep = UpdateKeepList(config);
    PutMissingBack(list);
    const FileList installed = ReadFileList(list).value_or(FileList());
    if (Exists(staged_list)) {
        const FileList update = ReadFileList(staged_list).value_or(FileList());
        UndoBrokenUpdate(folder, ReplacedFiles(installed, update, keep));
        Remove(old_list);
        Remove(staged_list);                                 // last: until then this can be killed, too
    } else if (const auto before = ReadFileList(old_list)) { // all is in place, but not yet cleared away
        for (const FileListEntry& entry : ReplacedFiles(*before, installed, keep))
            Remove(folder, entry, ".old");
        Remove(old_list);
    }
    RemoveRetired(folder, ReadFileList(folder / config.retired_list).value_or(FileList()), installed, keep);
    if (!config.program_name.empty()) PutMissingBack(folder / config.program_name);
}

} // namespace cvf

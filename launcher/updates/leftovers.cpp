// An update installs its list of files last. While the list's staged copy still waits, the update
// isn't in place.
#include "updates/install_archive.h"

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

// The previous file is needed only where there is no other.
static void SettleOld(const fs::path& target) {
    std::error_code ignored;
    const fs::path old = WithSuffix(target, ".old");
    if (!Exists(old)) return;
    if (Exists(target))
        Remove(old);
    else
        PutOldBack(target, ignored);
}

// What the update had put in place already gives way to what stood there.
static void UndoBrokenUpdate(const fs::path& folder, const FileList& update, const KeepList& keep) {
    std::error_code ignored;
    for (const FileListEntry& entry : update.Entries()) {
        if (keep.Covers(entry.path)) continue;
        const fs::path target = folder / entry.path;
        if (Exists(WithSuffix(target, ".old")) && MatchesEntry(target, entry)) PutOldBack(target, ignored);
        Remove(WithSuffix(target, ".new"));
    }
}

void RemoveUpdateLeftovers(const UpdaterConfig& config) {
    if (config.install_dir.empty() || config.files_list.empty()) return;
    const fs::path folder = config.install_dir, list = folder / config.files_list;
    const KeepList keep = UpdateKeepList(config);
    const fs::path staged_list = WithSuffix(list, ".new");
    if (const auto update = ReadFileList(staged_list)) UndoBrokenUpdate(folder, *update, keep);

    SettleOld(list);
    const FileList installed = ReadFileList(list).value_or(FileList());
    for (const FileListEntry& entry : installed.Entries()) {
        if (keep.Covers(entry.path)) continue;
        SettleOld(folder / entry.path);
        Remove(WithSuffix(folder / entry.path, ".new"));
    }
    const FileList retired = ReadFileList(folder / config.retired_list).value_or(FileList());
    for (const FileListEntry& entry : retired.Entries())
        if (!installed.Find(entry.path) && !keep.Covers(entry.path))
            Remove(WithSuffix(folder / entry.path, ".old"));
    if (!config.program_name.empty()) SettleOld(folder / config.program_name);
    Remove(staged_list); // last: until then this can be killed, too
}

} // namespace cvf

// Staging copies every new file beside its target; only then the swap renames each over the target, whose
// previous file stays as a second name until all are in place.
#include "updates/install_files.h"

#include "base/letter_case.h"
#include "work/files.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <map>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_set>

namespace cvf {

namespace fs = std::filesystem;

static void Log(const LogLine& log, const std::string& line) {
    if (log) log(line);
}

static fs::path WithSuffix(fs::path path, const char* suffix) { return path += suffix; }

// Answers true only when something was really removed; a name that isn't there gives false without
// an error. A folder goes only when it is empty.
static bool Remove(const fs::path& path) {
    std::error_code error;
    return fs::remove(path, error) && !error;
}

// The folder and its parents, as far as they hold nothing, up to but not including the root.
static void RemoveEmptyFolders(const fs::path& root, fs::path folder) {
    std::error_code error;
    const fs::path end = root.lexically_normal();
    // For root "/g" and folder "/g/a/b" it takes b, then a if that is empty now, and ends at "/g".
    // has_relative_path ends the climb at "/" should the root never be met.
    while (folder.has_relative_path() && folder.lexically_normal() != end &&
           fs::is_directory(folder, error) && fs::is_empty(folder, error) && Remove(folder))
        folder = folder.parent_path();
}

// Renames ".old" over the target. Where that fails though ".old" exists, the target is removed, or
// moved to ".undo" when it can't be, and the rename is tried again. Without an ".old" the target
// isn't touched.
bool PutOldBack(const fs::path& target, std::error_code& error) {
    const fs::path old = WithSuffix(target, ".old");
    fs::rename(old, target, error);
    std::error_code ignored;
    if (error && fs::exists(fs::symlink_status(old, ignored))) { // a folder doesn't replace a file
        if (!Remove(target)) fs::rename(target, WithSuffix(target, ".undo"), ignored);
        fs::rename(old, target, error);
    }
    if (error) return false;
    Remove(old); // renaming does nothing when both are names of one file
    return true;
}

// staged[i] belongs to the path with the same index, which InstallFiles relies on when it swaps.
struct InstallStage {
    fs::path root;
    std::vector<fs::path> staged;  // the copies, also one that was broken off
    std::vector<fs::path> created; // folders, the outer ones first

    bool CreateFolders(const fs::path& folder, std::error_code& error);
    void Rollback() const;
};

bool InstallStage::CreateFolders(const fs::path& folder, std::error_code& error) {
    std::vector<fs::path> missing;
    // Climbs to the first folder that exists: with only the root there, "a/b" collects b, then a,
    // and `created` gets them turned round. They are noted before they are made, so that Rollback
    // also finds them when making them breaks off.
    for (fs::path each = folder; !each.empty() && each != root && !fs::exists(each, error);
         each = each.parent_path())
        missing.push_back(each);
    created.insert(created.end(), missing.rbegin(), missing.rend());
    fs::create_directories(folder, error);
    return !error;
}

// Copies go first, as folders must be empty to be removed, then folders from the inner ones out.
// After a swap the copy has its target's name, and removing its old one does nothing.
void InstallStage::Rollback() const {
    for (const fs::path& copy : staged) Remove(copy);
    for (size_t i = created.size(); i-- > 0;) RemoveEmptyFolders(root, created[i]);
}

// One target that is being replaced. Without movedOld there was nothing before, so undoing means
// taking the new file away.
struct SwappedFile {
    fs::path target;
    bool movedOld = false;
    fs::path players; // where a file of the player's waits that had the name of the previous one; or empty

    bool MovePlayersAside(std::error_code& error);
    void PutPlayersBack() const;
};

bool SwappedFile::MovePlayersAside(std::error_code& error) {
    const fs::path old = WithSuffix(target, ".old");
    if (!fs::exists(fs::symlink_status(old, error))) return true;
    // Looks for a free name: ".old.1", then ".old.2" and so on. symlink_status counts a link that
    // leads nowhere as taken too.
    for (int number = 1; players.empty() || fs::exists(fs::symlink_status(players, error)); number++)
        players = WithSuffix(old, ("." + std::to_string(number)).c_str());
    fs::rename(old, players, error);
    if (error) players.clear();
    return !error;
}

// Call it only once ".old" is free, since a rename would replace a file that has that name.
void SwappedFile::PutPlayersBack() const {
    std::error_code ignored; // it is still there, under another name
    if (!players.empty()) fs::rename(players, WithSuffix(target, ".old"), ignored);
}

struct InstallSwap {
    std::vector<SwappedFile> swapped;
    const LogLine& log;
    const InstallStage& stage;

    void Undo() const;
};

void InstallSwap::Undo() const {
    for (size_t i = swapped.size(); i-- > 0;) {
        const fs::path& target = swapped[i].target;
        std::error_code error;
        if (!swapped[i].movedOld) {
            if (!Remove(target)) fs::rename(target, WithSuffix(target, ".undo"), error);
        } else if (!PutOldBack(target, error)) {
            Log(log, "install: UNDO could not put back " + target.string() + ": " + error.message());
            // The previous file may still have the name ".old", so the player's must stay aside.
            continue;
        }
        swapped[i].PutPlayersBack();
    }
    stage.Rollback();
}

static bool CopyBytes(int from, int to) {
    char block[1 << 16];
    ssize_t count, written;
    // write may take less than it was given: if it takes 40000 of 65536 bytes, the next turn goes
    // on with the other 25536.
    while ((count = read(from, block, sizeof(block))) > 0)
        for (ssize_t done = 0; done < count; done += written)
            if ((written = write(to, block + done, (size_t)(count - done))) < 0) return false;
    return count == 0;
}

// A whole copy on the disk, in place of whatever had its name.
static bool CopyWhole(const fs::path& from, const fs::path& to, std::error_code& error) {
    // O_EXCL below refuses a name that exists. A new file also keeps the write from going through
    // a link or into a file that shares its content under another name.
    fs::remove(to, error);
    struct stat status = {};
    const int source = open(from.c_str(), O_RDONLY | O_CLOEXEC);
    if (source >= 0) fstat(source, &status);
    const mode_t rights = status.st_mode & 0777;
    const int target = source < 0 ? -1 : open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, rights);
    if (target >= 0) fchmod(target, rights); // some disks know no rights
    // fsync makes sure that the bytes are on the disk before a staged copy gets its final name.
    const bool copied = target >= 0 && CopyBytes(source, target) && fsync(target) == 0;
    // errno is taken before close, which could change it.
    error.assign(copied ? 0 : errno, std::generic_category());
    if (source >= 0) close(source);
    if (target >= 0) close(target);
    return copied;
}

// Gives the installed file its second name, or a copy with that name where a file has only one: disks refuse
// second names with many different errors. A folder that is in the way moves.
static bool KeepOld(const fs::path& target, std::error_code& error) {
    const fs::path old = WithSuffix(target, ".old");
    // A folder can't get a second name with link, and a file can't be renamed over it, so it moves
    // away and leaves the target's name free.
    if (fs::is_directory(fs::symlink_status(target, error))) {
        fs::rename(target, old, error);
        return !error;
    }
    // Either way the target keeps its name, so there is no moment without a file before the rename
    // in SwapFile replaces it.
    if (link(target.c_str(), old.c_str()) == 0 || CopyWhole(target, old, error)) return true;
    Remove(old);
    return false;
}

// A path whose staged or previous copy would stand where another file of the update belongs.
static const std::string* FindCollision(const std::vector<std::string>& paths) {
    const std::unordered_set<std::string> all(paths.begin(), paths.end());
    for (const std::string& path : paths)
        for (const char* suffix : {".new", ".old", ".undo"})
            if (all.contains(path + suffix)) return &path;
    return nullptr;
}

static InstallFilesResult Stage(InstallStage& stage, const fs::path& source,
                                const std::vector<std::string>& paths, const LogLine& log) {
    if (const std::string* path = FindCollision(paths)) return {InstallFilesStatus::BadUpdate, *path};
    for (const std::string& path : paths) {
        std::error_code error;
        if (!IsSafeRelativePath(path)) return {InstallFilesStatus::BadUpdate, path};
        if (!fs::is_regular_file(source / path, error)) {
            Log(log, "install: not in the update: " + path);
            return {InstallFilesStatus::BadUpdate, path};
        }
        const fs::path target = stage.root / path;
        stage.staged.push_back(WithSuffix(target, ".new"));
        if (!stage.CreateFolders(target.parent_path(), error) ||
            !CopyWhole(source / path, stage.staged.back(), error)) {
            Log(log, "install: could not write " + path + ".new: " + error.message());
            return {InstallFilesStatus::CannotWrite, path, error};
        }
    }
    return {};
}

static bool SwapFile(InstallSwap& swap, const std::string& path, const fs::path& copy,
                     std::error_code& error) {
    SwappedFile file;
    file.target = swap.stage.root / path;
    const fs::path& target = file.target;
    file.movedOld = fs::symlink_status(target, error).type() != fs::file_type::not_found;
    if (file.movedOld && !(file.MovePlayersAside(error) && KeepOld(target, error))) {
        Log(swap.log, "install: " + path + " is in use (" + error.message() + "): undoing the update");
        // This file isn't in `swapped` yet, so Undo doesn't know it and its own steps are taken
        // back here.
        file.PutPlayersBack();
        return false;
    }
    fs::rename(copy, target, error);
    if (!error) {
        swap.swapped.push_back(file);
        return true;
    }
    Log(swap.log,
        "install: could not put " + path + " in place (" + error.message() + "): undoing the update");
    std::error_code ignored;
    if (file.movedOld && PutOldBack(target, ignored)) file.PutPlayersBack();
    return false;
}

InstallFilesResult InstallFiles(const fs::path& source, const fs::path& folder,
                                const std::vector<std::string>& paths, const LogLine& log) {
    std::vector<std::string> once;
    std::unordered_set<std::string> seen;
    // A path given twice would have one ".new" copy, which the first swap uses up; the second
    // would fail and undo the install.
    for (const std::string& path : paths)
        if (seen.insert(path).second) once.push_back(path);

    InstallStage stage{folder, {}, {}};
    const InstallFilesResult staging = Stage(stage, source, once, log);
    if (staging.status != InstallFilesStatus::Ok) {
        stage.Rollback();
        return staging;
    }
    InstallSwap swap{{}, log, stage};
    for (size_t i = 0; i < once.size(); i++) {
        std::error_code error;
        if (SwapFile(swap, once[i], stage.staged[i], error)) continue;
        swap.Undo();
        return {InstallFilesStatus::InUse, once[i], error};
    }
    bool removed = true; // else the next start removes the rest, and would take the player's for it
    // The && ends the removing at the first failure; from then on the ".old" files stay, and no
    // player's file is put back.
    for (const SwappedFile& file : swap.swapped)
        if (file.movedOld) removed = removed && Remove(WithSuffix(file.target, ".old"));
    for (const SwappedFile& file : swap.swapped)
        if (removed) file.PutPlayersBack();
    Log(log, "install: " + std::to_string(once.size()) + " files installed");
    return {};
}

// False when the file had to stay.
static bool RetireFile(const fs::path& file, const std::string& path, const LogLine& log) {
    // A file that can't be removed may still be renamed, which clears its path. When both fail,
    // the log gets the reason of the removal.
    std::error_code error, second;
    if (fs::remove(file, error) && !error) return true;
    fs::rename(file, WithSuffix(file, ".old"), second);
    if (second) Log(log, "retire: could not remove " + path + ": " + error.message());
    return !second;
}

// Removes a file only when the installed list doesn't have it, no kept path covers it and it
// matches one of the retired entries for its path, so a file the player changed stays.
std::vector<std::string> RetireFiles(const fs::path& folder, const FileList& retired,
                                     const FileList& installed, const KeepList& keep, const LogLine& log) {
    std::map<std::string, std::vector<const FileListEntry*>> groups; // what one path was in several versions
    for (const FileListEntry& entry : retired.Entries())
        if (!installed.Find(entry.path) && !keep.Covers(entry.path))
            groups[ascii_lower(entry.path)].push_back(&entry);

    std::vector<std::string> removed;
    std::set<fs::path> folders;
    for (const auto& [lower, entries] : groups) {
        const std::string& path = entries.front()->path;
        const fs::path file = folder / path;
        std::error_code error;
        if (!fs::is_regular_file(file, error)) continue;
        if (std::ranges::none_of(entries,
                                 [&](const FileListEntry* entry) { return MatchesEntry(file, *entry); })) {
            Log(log, "retire: kept " + path + " (changed)");
        } else if (RetireFile(file, path, log)) {
            removed.push_back(path);
            folders.insert(file.parent_path());
            Log(log, "retire: removed " + path);
        }
    }
    // The set is in ascending order, so going backwards meets "g/a/b" before "g/a", and the outer
    // folder may be empty by then.
    for (auto each = folders.rbegin(); each != folders.rend(); ++each) RemoveEmptyFolders(folder, *each);
    return removed;
}

// Copies from the download count only when they match the installed list, here without a size
// limit on the digest; others are reported as missing. InstallFiles answers Ok only for all of
// them together, so `repaired` is either every found path or empty.
RepairResult RepairFiles(const fs::path& source, const fs::path& folder, const FileList& list,
                         const std::vector<std::string>& paths, const LogLine& log) {
    RepairResult result;
    std::vector<std::string> found;
    for (const std::string& path : paths) {
        const FileListEntry* entry = list.FindWritten(path);
        if (entry && MatchesEntry(source / entry->path, *entry)) {
            found.push_back(entry->path);
        } else {
            result.missing.push_back(path);
            Log(log, "the download has no matching copy of " + path);
        }
    }
    if (!found.empty()) result.install = InstallFiles(source, folder, found, log);
    if (result.install.status == InstallFilesStatus::Ok) result.repaired = found;
    return result;
}

} // namespace cvf

/*
 * Unpacks an update's archive in a work folder, chooses what to install and hands it to
 * InstallFiles. UnpackUpdateArchive removes links and finds the folder that holds the program;
 * InstallUnpacked then takes either the files that differ from the update's list, each checked
 * against it first, or, without a list, the whole content apart from kept paths. Old files are
 * retired only after the new ones are in place, so a failed install leaves the previous version
 * its files. A step answers with an empty string on success and with a sentence for the user
 * otherwise.
 */
#include "updates/install_archive.h"

#include "base/letter_case.h"
#include "work/files.h"
#include "work/programs.h"

#include <algorithm>
#include <sys/stat.h>
#include <unistd.h>

namespace cvf {

namespace fs = std::filesystem;

static const char* const damaged_text = "The update's file list is damaged, so nothing was changed.";

// "owner/my-game" gives "cvf_update_my_game" in the temp folder. Without a slash `find` returns
// npos, npos + 1 is 0, and the whole name is used.
std::string UpdateWorkDir(const UpdaterConfig& config) {
    if (!config.work_dir.empty()) return config.work_dir;
    std::string name = config.repo.substr(config.repo.find('/') + 1);
    for (char& c : name)
        if (!((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'))) c = '_';
    std::error_code error;
    return (fs::temp_directory_path(error) / ("cvf_update_" + name)).string();
}

std::string MakeUpdateWorkDir(const UpdaterConfig& config) {
    const std::string folder = AbsolutePath(UpdateWorkDir(config));
    std::error_code ignored;
    fs::create_directories(fs::path(folder).parent_path(), ignored);
    // The result doesn't matter, as the folder may exist from an earlier run; lstat then judges
    // what really has the name. It doesn't follow links, so a link to a folder fails S_ISDIR.
    mkdir(folder.c_str(), 0700);
    struct stat status;
    const bool mine =
        lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
    // A folder from before may be open to others, so its rights are set again even when mkdir did
    // nothing.
    if (mine && chmod(folder.c_str(), 0700) == 0) return "";
    return "Could not make the folder " + folder + " for the update, so nothing was changed.";
}

KeepList UpdateKeepList(const UpdaterConfig& config) {
    std::vector<std::string> paths = config.keep;
    paths.push_back(AbsolutePath(UpdateWorkDir(config)));
    if (!config.state_file.empty()) paths.push_back(AbsolutePath(config.state_file));
    return MakeKeepList(paths, config.install_dir);
}

std::string InstallFailureText(const InstallFilesResult& result) {
    // Comes before the status, since a full disk would otherwise be told as a folder that can't be
    // written.
    if (result.DiskIsFull()) return "The disk is full: the update doesn't fit.";
    switch (result.status) {
    case InstallFilesStatus::Ok: return "";
    case InstallFilesStatus::BadUpdate:
        return "The download did not pass its check, so nothing was changed. Try again later.";
    case InstallFilesStatus::InUse:
        return result.path +
               " is in use by another program, so the update was undone and nothing was changed. Close that program and try again.";
    default:
        return "Could not write the update into the game folder, so nothing was changed. Is it read only?";
    }
}

// All files below a folder, in the order of their names; links are none.
static std::vector<fs::path> FilesBelow(const fs::path& folder) {
    std::vector<fs::path> files;
    std::error_code error, ignored;
    for (fs::recursive_directory_iterator each(folder, error), end; !error && each != end;
         each.increment(error))
        if (fs::is_regular_file(each->symlink_status(ignored))) files.push_back(each->path());
    // Folders are read in no fixed order; sorting makes the install order and FindRoot's choice
    // between equals the same on every run.
    std::ranges::sort(files);
    return files;
}

// An update has no use for links, which could lead out of its folder.
static void RemoveLinks(const fs::path& folder) {
    // Collected first, because removing entries during the walk leaves it open what the iterator
    // still sees.
    std::vector<fs::path> links;
    std::error_code error, ignored;
    for (fs::recursive_directory_iterator each(folder, error), end; !error && each != end;
         each.increment(error))
        if (each->is_symlink(ignored)) links.push_back(each->path());
    for (const fs::path& link : links) fs::remove(link, ignored);
}

static std::string Unpack(Task& task, const std::string& archive, const std::string& folder) {
    const std::vector<std::string> unpackers[] = {{"unzip", "-q", "-o", archive, "-d", folder},
                                                  {"bsdtar", "-xf", archive, "-C", folder}};
    for (const auto& arguments : unpackers) {
        const ProgramEnd end =
            RunProgram({.arguments = arguments, .quiet = true}, {}, [&] { return task.cancel.load(); });
        if (end.cancelled) return "Cancelled.";
        if (end.status == 0) return "";
    }
    return "Could not unpack the update: install unzip with your package manager.";
}

// The folder that holds the program, or the list of files where no program is named; empty: there is none.
static fs::path FindRoot(const UpdaterConfig& config, const fs::path& folder) {
    // The least deep match wins: of "game/tools/run" and "game/run" the second, so the root is
    // "game". Letter case of a to z doesn't count.
    const bool has_program = !config.program_name.empty();
    const std::string name = ascii_lower(has_program ? config.program_name : config.files_list);
    fs::path best;
    const auto depth = [](const fs::path& path) { return std::distance(path.begin(), path.end()); };
    for (const fs::path& file : FilesBelow(folder))
        if (ascii_lower(file.filename().string()) == name && (best.empty() || depth(file) < depth(best)))
            best = file;
    if (!best.empty()) return best.parent_path();
    if (has_program) return {};
    std::error_code error;
    // Neither program nor list was found: when a single folder is all that lies at the top, it is
    // the root, otherwise the top itself is.
    fs::directory_iterator first(folder, error), end;
    if (error || first == end) return folder;
    const fs::path only = first->path();
    return fs::is_directory(only, error) && ++first == end ? only : folder;
}

// What one install works with. `previous` is the list of the version being replaced; both lists
// stay empty when the update carries none.
struct UpdateFiles {
    std::vector<std::string> paths; // to install, in this order
    bool has_list = false;
    FileList list, previous;
};

// False when the update's list is damaged or doesn't describe its files.
static bool ChooseListed(const UpdaterConfig& config, const fs::path& root, const KeepList& keep,
                         UpdateFiles& files) {
    std::string error;
    const auto list = ReadFileList(root / config.files_list, &error);
    if (!list) {
        config.Log(config.files_list + ": " + error);
        return false;
    }
    files.has_list = true;
    files.list = *list;
    // Read now, as InstallFiles puts the new list over this one.
    files.previous = ReadFileList(fs::path(config.install_dir) / config.files_list).value_or(FileList());
    files.paths = ChangedFiles(config.install_dir, *list, keep);
    // Each copy is checked before the first write into the installation. `path` comes out of this
    // same list, so FindWritten isn't null, and it takes the exact spelling where two entries
    // differ in case only.
    for (const std::string& path : files.paths) {
        if (MatchesEntry(root / path, *list->FindWritten(path))) continue;
        config.Log("the update's copy of " + path + " does not match its file list");
        return false;
    }
    files.paths.push_back(config.files_list); // last: from then on the folder is the new version
    config.Log("version " + list->version + " lists " + std::to_string(list->Entries().size()) + " files; " +
               std::to_string(files.paths.size()) + " to install");
    return true;
}

// With no list there are no digests to compare: every safe path outside the keep list is
// installed, even when unchanged.
static void ChooseAll(const UpdaterConfig& config, const std::string& version, const fs::path& root,
                      const KeepList& keep, UpdateFiles& files) {
    for (const fs::path& file : FilesBelow(root)) {
        const std::string path = file.lexically_relative(root).string();
        if (IsSafeRelativePath(path) && !keep.Covers(path)) files.paths.push_back(path);
    }
    config.Log("version " + version + " has no " + config.files_list + ": " +
               std::to_string(files.paths.size()) + " files");
}

// Candidates are the update's retired list and everything the previous version listed; RetireFiles
// skips what the new list still has. A path may come from both with different digests, and a file
// that matches either can go. Without a new list nothing tells old files from the player's own, so
// none go.
static size_t RetireOldFiles(const UpdaterConfig& config, const fs::path& root, const UpdateFiles& files,
                             KeepList keep, const LogLine& log) {
    if (!files.has_list) return 0;
    FileList candidates = ReadFileList(root / config.retired_list).value_or(FileList());
    for (const FileListEntry& entry : files.previous.Entries()) candidates.Add(entry);
    keep.Add(config.files_list);
    return RetireFiles(config.install_dir, candidates, files.list, keep, log).size();
}

std::string UnpackUpdateArchive(Task& task, const UpdaterConfig& config, const fs::path& archive,
                                fs::path* root) {
    const fs::path unpacked = fs::path(AbsolutePath(UpdateWorkDir(config))) / "files";
    std::error_code ignored;
    // Files of an earlier unpacking would otherwise be taken for part of this update.
    fs::remove_all(unpacked, ignored);
    fs::create_directory(unpacked, ignored);
    task.SetStatus("Unpacking the update");
    const std::string failure = Unpack(task, AbsolutePath(archive.string()), unpacked.string());
    if (!failure.empty()) return failure;
    RemoveLinks(unpacked);
    *root = FindRoot(config, unpacked);
    return root->empty() ? "The update did not contain the game's program, so nothing was changed." : "";
}

static std::string InstallUnpacked(Task& task, const UpdaterConfig& config, const std::string& version,
                                   const fs::path& root, InstallResult& result) {
    if (task.cancel) return "Cancelled.";
    task.SetStatus("Installing the files");
    task.done = 0;
    task.total = -1;
    const KeepList keep = UpdateKeepList(config);
    const LogLine log = [&config](const std::string& line) { config.Log(line); };
    UpdateFiles files;
    std::error_code error;
    // Only a list that is absent leads to ChooseAll; one that exists but can't be read ends the
    // install.
    if (!fs::exists(root / config.files_list, error))
        ChooseAll(config, version, root, keep, files);
    else if (!ChooseListed(config, root, keep, files))
        return damaged_text;
    const InstallFilesResult installed = InstallFiles(root, config.install_dir, files.paths, log);
    if (installed.status != InstallFilesStatus::Ok) return InstallFailureText(installed);
    result.retired = (uint32_t)RetireOldFiles(config, root, files, keep, log);
    // With a list, its own file counts too: three changed files make 4.
    result.installed = (uint32_t)files.paths.size();
    result.message = "Version " + version + " is installed. Restart to use it.";
    result.ok = true;
    config.Log("installed version " + version);
    return "";
}

std::string InstallUpdateArchive(Task& task, const UpdaterConfig& config, const std::string& version,
                                 const fs::path& archive, InstallResult* result) {
    InstallResult outcome;
    if (result) *result = outcome;
    std::string failure = MakeUpdateWorkDir(config);
    if (!failure.empty()) return failure;
    fs::path root;
    failure = UnpackUpdateArchive(task, config, archive, &root);
    if (failure.empty()) failure = InstallUnpacked(task, config, version, root, outcome);
    const fs::path work = AbsolutePath(UpdateWorkDir(config));
    std::error_code ignored;
    fs::remove_all(failure.empty() ? work : work / "files", ignored); // a download can be used again
    if (result) *result = outcome;
    return failure;
}

} // namespace cvf

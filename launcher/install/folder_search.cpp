#include "install/folder_search.h"

#include "base/letter_case.h"
#include "work/game_folders.h"

#include "base/start_thread.h"

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <fstream>
#include <strings.h>

namespace cvf::hub {

namespace fs = std::filesystem;

// The desktop notes what it calls a folder in the player's language: XDG_DOWNLOAD_DIR="$HOME/Téléchargements"
static std::string TranslatedFolder(const std::string& home, const std::string& folder) {
    const char* config = std::getenv("XDG_CONFIG_HOME");
    std::ifstream notes((config && *config ? std::string(config) : home + "/.config") + "/user-dirs.dirs");
    const std::string key = folder == "Downloads" ? "download" : folder;
    for (std::string line; std::getline(notes, line);) {
        line = Trim(line);
        const size_t start = line.find("=\""), end = line.size() - 1;
        if (!line.starts_with("XDG_") || start == line.npos || end < start + 2 || line[end] != '"') continue;
        if (strcasecmp(line.substr(4, start - 4).c_str(), (key + "_dir").c_str()) != 0) continue;
        std::string path = line.substr(start + 2, end - start - 2);
        if (path.starts_with("$HOME/")) path = home + path.substr(5);
        while (path.ends_with('/')) path.pop_back();
        if (path.starts_with('/') && path != home) return path; // it is the home folder where there is none
    }
    return "";
}

std::vector<SearchRoot> UsualRoots(const std::vector<std::string>& home_folders, int depth, int mnt_depth) {
    std::vector<SearchRoot> roots;
    const char* home = std::getenv("HOME");
    if (home && *home) {
        for (const std::string& folder : home_folders) {
            const std::string usual = home + std::string("/") + folder;
            const std::string translated = TranslatedFolder(home, folder);
            roots.push_back({usual, depth});
            if (!translated.empty() && translated != usual) roots.push_back({translated, depth});
        }
        roots.push_back({home, 1});
    }
    roots.push_back({"/run/media", depth + 1}); // by player, or a handheld's memory card at once
    roots.push_back({"/media", depth});
    roots.push_back({"/mnt", mnt_depth});
    return roots;
}

// Of systems, of programs, and hidden ones.
static bool IsPassedOver(std::string folder) {
    static const char* const names[] = {"windows",
                                        "appdata",
                                        "recovery",
                                        "programdata",
                                        "node_modules",
                                        "program files",
                                        "program files (x86)",
                                        "system volume information"};
    folder = ascii_lower(folder);
    return folder.empty() || folder[0] == '$' || folder[0] == '.' ||
           std::find(std::begin(names), std::end(names), folder) != std::end(names);
}

namespace {

struct Place {
    fs::path root;             // or what a folder's list has named:
    fs::directory_entry entry; // knows its kind without asking the disk
    int depth;                 // of folders that may be entered below it
};

// Shared with walkers that still wait for a drive.
struct Walk {
    std::mutex mutex;
    std::condition_variable ended;
    std::vector<Place> next;                     // the last one comes first
    unsigned walker = 0;                         // the one that goes on
    std::chrono::steady_clock::time_point begun; // with its place
    bool done = false;
};

} // namespace

// Answers what lies there. What can't be read, like a network drive that is away, hides nothing beside it.
static std::vector<Place> LookAt(const Place& place, const FileVisit& visit) {
    std::error_code error, unknown;
    const fs::path& folder = place.root.empty() ? place.entry.path() : place.root;
    const int depth = place.root.empty() ? place.depth - 1 : place.depth;
    if (place.root.empty()) {
        if (!place.entry.is_directory(unknown)) return visit(folder), std::vector<Place>();
        if (depth < 0 || place.entry.is_symlink(unknown) || IsPassedOver(folder.filename().string()))
            return {};
    }
    std::vector<Place> places;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        places.push_back({{}, *entry, depth});
    return places;
}

static void GoOn(Walk& walk, unsigned walker, const FileVisit& visit, const std::atomic<bool>& stop) {
    std::unique_lock lock(walk.mutex);
    while (walk.walker == walker && !walk.next.empty() && !stop) {
        const Place place = std::move(walk.next.back());
        walk.next.pop_back();
        walk.begun = std::chrono::steady_clock::now();
        lock.unlock();
        const std::vector<Place> places = LookAt(place, visit);
        lock.lock();
        walk.next.insert(walk.next.end(), places.rbegin(), places.rend());
    }
    if (walk.walker != walker) return;
    walk.done = true;
    walk.ended.notify_all();
}

void WalkFolders(const std::vector<SearchRoot>& roots, const std::shared_ptr<const std::atomic<bool>>& stop,
                 const std::function<FileVisit()>& visitor, std::chrono::milliseconds patience) {
    const auto walk = std::make_shared<Walk>();
    for (size_t i = roots.size(); i-- > 0;) walk->next.push_back({roots[i].path, {}, roots[i].maximum_depth});
    std::unique_lock lock(walk->mutex);
    while (!walk->done && !*stop) {
        walk->begun = std::chrono::steady_clock::now();
        std::thread thread;
        if (!start_thread(&thread, [walk, walker = ++walk->walker, visitor, stop] {
                GoOn(*walk, walker, visitor(), *stop);
            }))
            return;
        thread.detach();
        while (!walk->done && !*stop && std::chrono::steady_clock::now() < walk->begun + patience)
            walk->ended.wait_for(lock, std::min(patience, std::chrono::milliseconds(500)));
    }
}

} // namespace cvf::hub

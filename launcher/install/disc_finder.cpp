#include "install/disc_finder.h"

#include "install/disc_images.h"
#include "work/files.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <system_error>

namespace cvf::hub {

namespace fs = std::filesystem;

DiscFinder::~DiscFinder() {
    stop = true;
    if (thread.joinable()) thread.join();
}

void DiscFinder::Start() {
    if (running || done) return;
    if (thread.joinable()) thread.join();
    running = true;
    try {
        thread = std::thread([this] { Search(); });
    } catch (const std::system_error&) { // no thread to be had: the player may search again
        running = false;
        done = true;
    }
}

void DiscFinder::Rescan() {
    if (running) return;
    done = false;
    Start();
}

std::vector<FoundDisc> DiscFinder::Results(const GameInfo& game) {
    const std::lock_guard lock(mutex);
    std::vector<FoundDisc> of_game;
    for (const FoundDisc& disc : results)
        if (game.FindDiscVariant(disc.serial)) of_game.push_back(disc);
    return of_game;
}

std::vector<DiscFinder::Root> DiscFinder::Roots() {
    std::vector<Root> roots;
    const char* home = std::getenv("HOME");
    if (home && *home) {
        for (const char* folder : {"/Downloads", "/Desktop", "/Documents", "/Videos"})
            roots.push_back({home + std::string(folder), 3});
        roots.push_back({home, 1});
    }
    roots.push_back({"/run/media", 4}); // by player, or a handheld's memory card at once
    roots.push_back({"/media", 3});
    roots.push_back({"/mnt", 2});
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
    for (char& c : folder)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return folder.empty() || folder[0] == '$' || folder[0] == '.' ||
           std::find(std::begin(names), std::end(names), folder) != std::end(names);
}

void DiscFinder::Publish(const std::vector<FoundDisc>& found) {
    const std::lock_guard lock(mutex);
    results = found;
}

// Data files count only where no cue sheet names them.
void DiscFinder::Examine(const std::string& path, std::vector<FoundDisc>& found) {
    if (FileSize(path) < 0) return; // a pipe would wait for ever
    if (LowerExtension(path) != ".cue" && !FindSheetOfDataFile(path).empty()) return;
    const std::string serial = ReadDiscSerial(path);
    const bool is_wanted =
        !serial.empty() && std::any_of(Catalog().begin(), Catalog().end(), [&](const GameInfo& game) {
            return game.FindDiscVariant(serial) != nullptr;
        });
    if (is_wanted) found.push_back({path, serial, DiscImageSize(path)});
}

void DiscFinder::Walk(const Root& root, std::vector<FoundDisc>& found, std::vector<std::string>& seen) {
    std::error_code error;
    fs::recursive_directory_iterator entry(root.path, fs::directory_options::skip_permission_denied, error);
    for (const fs::recursive_directory_iterator end; !error && entry != end && !stop;
         entry.increment(error)) {
        const std::string path = entry->path().string();
        std::error_code unknown;
        if (entry->is_directory(unknown)) {
            if (entry.depth() >= root.maximum_depth || IsPassedOver(entry->path().filename().string()))
                entry.disable_recursion_pending();
            continue;
        }
        if (!IsDiscImageName(path) || std::find(seen.begin(), seen.end(), path) != seen.end()) continue;
        seen.push_back(path);
        Examine(path, found);
        Publish(found);
    }
}

void DiscFinder::Search() {
    std::vector<FoundDisc> found;
    std::vector<std::string> seen;
    for (const Root& root : Roots())
        if (!stop) Walk(root, found, seen);
    Publish(found);
    done = true;
    running = false;
}

} // namespace cvf::hub

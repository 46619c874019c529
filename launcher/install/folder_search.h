// A search through the player's usual folders and drives on a thread of its own, so that nobody has to browse
// for a game by pad. What a file is, the caller tells.
#pragma once

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace cvf::hub {

struct SearchRoot {
    std::string path;
    int maximum_depth; // of files; the folder's own have 0
};

// Those folders of the home folder, under these names and the player's language's, the home folder itself one
// folder deep, and the drives.
std::vector<SearchRoot> UsualRoots(const std::vector<std::string>& home_folders, int depth, int mnt_depth);

void WalkFolders(const std::vector<SearchRoot>& roots, const std::atomic<bool>& stop,
                 const std::function<void(const std::filesystem::path& file)>& visit);

template <class Found> // has a path
class FolderSearch {
  public:
    using Examine = std::function<std::optional<Found>(const std::filesystem::path& file)>;

    // Both are asked anew for each search, on its thread.
    FolderSearch(std::function<std::vector<SearchRoot>()> roots, std::function<Examine()> examiner)
        : roots(std::move(roots)), examiner(std::move(examiner)) {}
    FolderSearch(const FolderSearch&) = delete;
    ~FolderSearch() { // ends a search early
        stop = true;
        if (thread.joinable()) thread.join();
    }

    // Interface thread. The finds of the search before stay until the new one has some.
    void Start() { // once; later calls do nothing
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
    void Rescan() { // again, unless a search runs
        if (running) return;
        done = false;
        Start();
    }
    bool IsRunning() const { return running; }

  protected:
    std::vector<Found> ResultsWhere(const std::function<bool(const Found&)>& wanted) {
        const std::lock_guard lock(mutex);
        std::vector<Found> found;
        std::copy_if(results.begin(), results.end(), std::back_inserter(found), wanted);
        return found;
    }

  private:
    void Search() {
        std::vector<Found> found; // a file may lie below two roots
        const Examine examine = examiner();
        WalkFolders(roots(), stop, [&](const std::filesystem::path& file) {
            std::optional<Found> find = examine(file);
            if (!find || std::any_of(found.begin(), found.end(),
                                     [&](const Found& other) { return other.path == find->path; }))
                return;
            found.push_back(std::move(*find));
            Publish(found);
        });
        Publish(found);
        done = true;
        running = false;
    }

    void Publish(const std::vector<Found>& found) {
        const std::lock_guard lock(mutex);
        results = found;
    }

    const std::function<std::vector<SearchRoot>()> roots;
    const std::function<Examine()> examiner;
    std::thread thread;
    std::atomic<bool> running = false, stop = false, done = false;
    std::mutex mutex; // of the results
    std::vector<Found> results;
};

} // namespace cvf::hub

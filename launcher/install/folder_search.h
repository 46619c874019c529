// A search through the player's usual folders and drives on a thread of its own, so that nobody has to browse
// for a game by pad. What a file is, the caller tells.
#pragma once

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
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
    // Ends a search early. Nobody waits for it: a network drive that is away holds it for ever.
    ~FolderSearch() { search->stop = true; }

    // Interface thread. The finds of the search before stay until the new one has some.
    void Start() { // once; later calls do nothing
        if (search->running || search->done) return;
        search->running = true;
        try {
            std::thread([its = search, roots = roots, examiner = examiner] {
                Search(*its, roots(), examiner());
            }).detach();
        } catch (const std::system_error&) { // no thread to be had: the player may search again
            search->running = false;
            search->done = true;
        }
    }
    void Rescan() { // again, unless a search runs
        if (search->running) return;
        search->done = false;
        Start();
    }
    bool IsRunning() const { return search->running; }

  protected:
    std::vector<Found> ResultsWhere(const std::function<bool(const Found&)>& wanted) {
        const std::lock_guard lock(search->mutex);
        std::vector<Found> found;
        std::copy_if(search->results.begin(), search->results.end(), std::back_inserter(found), wanted);
        return found;
    }

  private:
    struct Record { // the search's own, too
        std::atomic<bool> running = false, stop = false, done = false;
        std::mutex mutex; // of the results
        std::vector<Found> results;

        void Publish(const std::vector<Found>& found) {
            const std::lock_guard lock(mutex);
            results = found;
        }
    };

    static void Search(Record& record, const std::vector<SearchRoot>& roots, const Examine& examine) {
        std::vector<Found> found; // a file may lie below two roots
        WalkFolders(roots, record.stop, [&](const std::filesystem::path& file) {
            std::optional<Found> find = examine(file);
            if (!find || std::any_of(found.begin(), found.end(),
                                     [&](const Found& other) { return other.path == find->path; }))
                return;
            found.push_back(std::move(*find));
            record.Publish(found);
        });
        record.Publish(found);
        record.done = true;
        record.running = false;
    }

    const std::function<std::vector<SearchRoot>()> roots;
    const std::function<Examine()> examiner;
    const std::shared_ptr<Record> search = std::make_shared<Record>();
};

} // namespace cvf::hub

// A search through the player's usual folders and drives on a thread of its own, so that nobody has to browse
// for a game by pad. What a file is, the caller tells.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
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

// Visits the files below the roots, on a thread of its own. Whatever keeps that waiting for longer than
// `patience`, like a network drive that never answers, is left behind, and another thread with a new visitor
// goes on.
using FileVisit = std::function<void(const std::filesystem::path& file)>;
void WalkFolders(const std::vector<SearchRoot>& roots, const std::shared_ptr<const std::atomic<bool>>& stop,
                 const std::function<FileVisit()>& visitor, std::chrono::milliseconds patience);

template <class Found> // has a path
class FolderSearch {
  public:
    using Examine = std::function<std::optional<Found>(const std::filesystem::path& file)>;

    // Both are asked anew for each search, on its threads. A drive may have to wake up first.
    FolderSearch(std::function<std::vector<SearchRoot>()> roots, std::function<Examine()> examiner,
                 std::chrono::milliseconds patience = std::chrono::seconds(10))
        : roots(std::move(roots)), examiner(std::move(examiner)), patience(patience) {}
    FolderSearch(const FolderSearch&) = delete;
    // Ends a search early. Nobody waits for it: a network drive that is away holds it for ever.
    ~FolderSearch() { search->stop = true; }

    // Interface thread. The finds of the search before stay until the new one has some.
    void Start() { // once; later calls do nothing
        if (search->running || search->done) return;
        search->running = true;
        try {
            std::thread([its = search, roots = roots, examiner = examiner, patience = patience] {
                Search(its, roots(), examiner, patience);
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
        std::mutex mutex; // of the following
        std::vector<Found> results;
        unsigned search = 0;    // the newest one's number
        bool are_older = false; // the results, than that search

        unsigned Begin() {
            const std::lock_guard lock(mutex);
            are_older = true;
            return ++search;
        }
        void RemoveOlder() {
            if (std::exchange(are_older, false)) results.clear();
        }
        void Add(unsigned number, Found find) { // a file may lie below two roots
            const std::lock_guard lock(mutex);
            if (number != search) return; // a drive has answered very late
            RemoveOlder();
            if (std::none_of(results.begin(), results.end(),
                             [&](const Found& other) { return other.path == find.path; }))
                results.push_back(std::move(find));
        }
        void End() {
            const std::lock_guard lock(mutex);
            RemoveOlder();
        }
    };

    static void Search(const std::shared_ptr<Record>& record, const std::vector<SearchRoot>& roots,
                       const std::function<Examine()>& examiner, std::chrono::milliseconds patience) {
        const auto visitor = [record, examiner, number = record->Begin()]() -> FileVisit {
            return [record, number, examine = examiner()](const std::filesystem::path& file) {
                if (std::optional<Found> find = examine(file)) record->Add(number, std::move(*find));
            };
        };
        WalkFolders(roots, {record, &record->stop}, visitor, patience);
        record->End();
        record->done = true;
        record->running = false;
    }

    const std::function<std::vector<SearchRoot>()> roots;
    const std::function<Examine()> examiner;
    const std::chrono::milliseconds patience;
    const std::shared_ptr<Record> search = std::make_shared<Record>();
};

} // namespace cvf::hub

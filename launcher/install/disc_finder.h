// Searches the player's usual folders and drives for disc images of the catalogue's games, on a thread of its
// own, so that nobody has to browse for them by pad. Images are opened and known by their serial.
#pragma once

#include "work/hub.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace cvf::hub {

struct FoundDisc {
    std::string path;
    std::string serial;
    long long size; // bytes of all its tracks
};

class DiscFinder {
  public:
    DiscFinder() = default;
    DiscFinder(const DiscFinder&) = delete;
    ~DiscFinder(); // ends a search early

    // Interface thread. The finds of the search before stay until the new one has some.
    void Start();  // once; later calls do nothing
    void Rescan(); // again, unless a search runs
    std::vector<FoundDisc> Results(const GameInfo& game);
    bool IsRunning() const { return running; }

  private:
    struct Root {
        std::string path;
        int maximum_depth; // of files; the folder's own have 0
    };
    static std::vector<Root> Roots();
    void Search();
    void Walk(const Root& root, std::vector<FoundDisc>& found, std::vector<std::string>& seen);
    void Examine(const std::string& path, std::vector<FoundDisc>& found);
    void Publish(const std::vector<FoundDisc>& found);

    std::thread thread;
    std::atomic<bool> running = false, stop = false, done = false;
    std::mutex mutex; // of the results
    std::vector<FoundDisc> results;
};

} // namespace cvf::hub

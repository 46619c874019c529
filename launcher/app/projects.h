// What the launcher knows of other projects: their descriptions and pictures, fetched on a thread and kept
// for the next start.
#pragma once

#include "app/picture_queue.h"
#include "work/web_cache.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace cvf::hub {

struct ProjectInfo {
    ProjectFacts facts;
    TextureRef card, hero; // each empty until it is there
};

class Projects {
  public:
    explicit Projects(PictureQueue& queue);
    ~Projects();
    Projects(const Projects&) = delete;

    void Start(bool online, const std::string& server); // an empty server is GitHub's
    void TakeFacts();                                   // once a frame

    std::vector<ProjectInfo> infos; // as in the definition's table

  private:
    void Fetch(const std::string& server, const WebAccess& web);

    PictureQueue& queue;
    std::mutex mutex;
    std::vector<ProjectFacts> fetched; // under the mutex
    std::atomic<bool> stop = false;
    std::thread fetcher;
};

} // namespace cvf::hub

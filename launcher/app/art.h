// The launcher's pictures: its header, and for each game a tile, a wide picture and a logo. Those that
// the catalogue has an address for are fetched once and kept; the others come with the launcher. A
// thread reads them.
#pragma once

#include "app/picture_queue.h"
#include "work/web_cache.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace cvf::hub {

struct GameArt {
    TextureRef grid, hero, logo; // each empty until it is there
    TextureRef backdrop;         // the wide picture, small and blurred
};

class Art {
  public:
    Art(int game_count, PictureQueue& queue);
    ~Art();
    Art(const Art&) = delete;

    void Start(bool online);
    std::string Status() const; // what the player should know of downloads, or nothing

    TextureRef header;
    std::vector<GameArt> games; // as in the catalogue

  private:
    void ReadAll(const WebAccess& web);
    bool Read(const GameInfo& game, const char* kind, const std::string& path, const WebAccess& web,
              Picture* out);
    void SetStatus(const char* text);

    PictureQueue& queue;
    mutable std::mutex mutex; // of the status
    std::string status;
    bool failed = false;
    std::atomic<bool> stop = false;
    std::thread reader;
};

} // namespace cvf::hub

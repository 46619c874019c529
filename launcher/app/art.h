// The pictures that come with the launcher: its header, and for each game a tile, a wide picture and a logo.
// They are read on a thread and brought to the graphics card one a frame, so that the first seconds don't
// stutter.
#pragma once

#include "dash/textures.h"

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace cvf::hub {

struct GameArt {
    TextureRef grid, hero, logo; // each empty until it is there
};

class Art {
  public:
    explicit Art(int game_count);
    ~Art();
    Art(const Art&) = delete;

    void Start();
    void UploadPending(); // once a frame

    TextureRef header;
    std::vector<GameArt> games; // as in the catalogue

  private:
    struct Pending {
        TextureRef* target;
        int width, height;
        std::vector<uint8_t> rgba;
    };
    void Read(const std::string& name, TextureRef* target);

    std::mutex mutex;
    std::vector<Pending> pending; // last first
    std::atomic<bool> stop = false, all_read = false;
    std::thread reader;
};

} // namespace cvf::hub

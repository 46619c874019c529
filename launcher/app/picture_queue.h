// Decoded pictures on their way from the threads that read them to the graphics card: one a frame, so that
// the first seconds don't stutter.
#pragma once

#include "dash/textures.h"
#include "work/image.h"

#include <atomic>
#include <deque>
#include <mutex>

namespace cvf::hub {

class PictureQueue {
  public:
    void Add(TextureRef* target, Picture picture); // any thread
    void Upload();                                 // once a frame

    std::atomic<int> readers = 0; // threads that may still add something

  private:
    struct Pending {
        TextureRef* target;
        Picture picture;
    };
    std::mutex mutex;
    std::deque<Pending> pending;
};

} // namespace cvf::hub

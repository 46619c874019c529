// Sound as the disc drive plays it while it reads a movie: 37,800 Hz, stereo, packed into 4 bits a sample.
#pragma once

#include "base/types.h"

#include <cstddef>
#include <vector>

// Packs sector after sector; the rules' memory runs on from one to the next.
class XaSound {
  public:
    explicit XaSound(std::vector<i16> samples) : samples(std::move(samples)) {}

    // The next sector as it lies on the disc behind its address: subheader, sound, room for the checksum.
    // Silence follows the last sample.
    std::vector<u8> next_sector();

  private:
    struct History {
        i32 last = 0, before = 0;
    };
    void pack_group(u8* group);
    void pack_unit(u8* group, u32 unit, const i16* wave, History& history);

    std::vector<i16> samples;
    size_t position = 0;
    History histories[2];
};

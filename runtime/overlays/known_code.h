// Which guest code of this run has been written down. What else changes in RAM, the game's and the kernel's
// data between the words that run, is no news; nor is, after some of its forms, code that goes on changing.
#pragma once

#include "overlays/capture_store.h"

#include <unordered_map>
#include <unordered_set>

class KnownCode {
  public:
    bool holds(const OverlaySnapshot& snapshot) const;
    void add(const OverlaySnapshot& snapshot);
    void forget() { *this = {}; }

  private:
    std::unordered_set<u64> facts; // "this word ran at this place", "a jump led here through this segment"
    std::unordered_map<u32, u32> forms; // how many facts there are of each place
};

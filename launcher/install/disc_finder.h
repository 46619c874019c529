// Finds the disc images of the catalogue's games in the player's folders. Images are opened and known
// by their serial.
#pragma once

#include "install/folder_search.h"
#include "work/hub.h"

#include <string>
#include <vector>

namespace cvf::hub {

struct FoundDisc {
    std::string path;
    std::string serial;
    long long size; // bytes of all its tracks
};

class DiscFinder : public FolderSearch<FoundDisc> {
  public:
    DiscFinder();
    std::vector<FoundDisc> Results(const GameInfo& game);
};

} // namespace cvf::hub

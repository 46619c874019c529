// Finds the player's copies of the catalogue's Xbox 360 games: content packages, folders that they were
// extracted to, and disc images. Each is known by its title ID.
#pragma once

#include "install/folder_search.h"
#include "work/hub.h"

#include <cstdint>
#include <string>
#include <vector>

namespace cvf::hub {

struct FoundPackage {
    std::string path;
    uint32_t title_id;
    long long size; // bytes of the package, the image, or the folder's default.xex
    bool is_folder;
};

// One finder for discs, one for packages: they look into different places.
class PackageFinder : public FolderSearch<FoundPackage> {
  public:
    explicit PackageFinder(GameKind kind);
    std::vector<FoundPackage> Results(uint32_t title_id);
};

} // namespace cvf::hub

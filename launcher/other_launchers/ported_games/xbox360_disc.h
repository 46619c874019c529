// The file system of an Xbox 360 disc, read from the image that the player made: which game it holds, and a
// copy of all its files.
#pragma once

#include "work/task.h"

#include <cstdint>
#include <fstream>
#include <string>
#include <vector>

namespace cvf {

struct XdvdfsVolume {
    std::ifstream image;
    uint64_t base; // bytes before the volume; its sectors are counted from here
    uint32_t root_sector;
    uint32_t root_size; // bytes
};

struct XdvdfsEntry {
    std::string name;
    uint32_t sector;
    uint32_t size; // bytes
    bool is_directory;
};

bool OpenXdvdfsVolume(XdvdfsVolume& volume, const std::string& path);

// False when the directory can't be read; an empty one can.
bool ReadXdvdfsDirectory(std::vector<XdvdfsEntry>& entries, XdvdfsVolume& volume, uint32_t sector,
                         uint32_t size);

uint32_t Xbox360DiscTitleId(const std::string& path); // 0: no such image, or it tells no title

// A task's body, reporting bytes: empty when all is copied, otherwise what the player reads.
std::string ExtractXbox360Disc(Task& task, const std::string& path, const std::string& destination);

} // namespace cvf

// Players name whatever file of their disc they have at hand; this finds the one to mount and says why.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

struct DiscImageSelection {
    std::filesystem::path requested_path;
    std::filesystem::path mount_path; // for disc_image_open
    std::filesystem::path data_path;  // the file that holds the data track
    u8 full_cue;                      // a cue sheet with all of its files is mounted
    u8 switched_to_cue;               // it was found beside the requested track file
    u8 cue_fallback;                  // the requested cue sheet is unusable, a data file of it is mounted
    std::string notice;               // for the player; empty when there is nothing to explain
};

// Follows the slot in a save state's name: "_disc2" while disc 2 of several is in the drive.
extern char savestate_disc_token[16];
// Of the disc in the drive, "ABCD-12345"; empty when it isn't known.
extern std::string savestate_disc_serial;

DiscImageSelection disc_resolve_image_path(const std::filesystem::path& path);

int path_has_extension(const std::filesystem::path& path, const char* extension); // with its dot, any case

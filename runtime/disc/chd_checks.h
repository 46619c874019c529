// A CHD's header, hunk map and metadata lead libchdr through the file, and the file says where. These checks
// come before it follows: every chain ends, every size fits a disc.
#pragma once

#include "base/types.h"

#include <filesystem>

enum {
    CHD_FRAME_BYTES = 2448, // a sector and its 96 subchannel bytes
    CHD_HUNK_BYTES_MAX = 1 << 20,
    DISC_FRAMES_MAX = 450000, // 99:59:74 is the last time a disc can hold
};

// Before the file is opened: sizes, the metadata's chain, and the map of a file older than version 5.
int chd_file_is_sound(const std::filesystem::path& path);

// `map` is a compressed version 5 file's, as libchdr unpacked it: 12 bytes for each hunk. A hunk may be a
// copy of an earlier one.
int chd_map_is_sound(const u8* map, u32 hunks);

// A CHD keeps a disc as compressed hunks of whole frames, plus a text entry for each track. This maps
// the disc's LBAs onto its frames and keeps the last few hunks, so that a drive reading two files in
// turn decompresses once.
#pragma once

#include "disc/disc_image.h"

#include <array>

typedef struct _chd_file chd_file; // libchdr's

struct ChdTrackType {
    const char* name;
    u8 raw; // whole 2352-byte sectors; the others come without sync mark and header
    u8 user_data_offset;
    u8 audio; // stored with the bytes of each sample swapped
};

// A run of LBAs with consecutive frames.
struct ChdTrack {
    u32 first_lba;
    u32 count;
    u64 frame;
    const ChdTrackType* type;
    u8 stored; // else a gap that reads as zeros
};

struct ChdHunk {
    i64 index = -1;
    u64 last_use = 0;
    std::vector<u8> bytes;
};

struct ChdImage {
    chd_file* handle = nullptr;
    u32 hunk_bytes = 0;
    u32 frames_per_hunk = 0;
    u32 total_frames = 0; // LBAs of the disc
    std::vector<ChdTrack> tracks;
    std::array<ChdHunk, 4> hunks;
    u64 uses = 0;
    u64 hunks_read = 0;

    ~ChdImage();
};

// Null, with `tracks` empty, when the file is no readable disc.
std::unique_ptr<ChdImage> chd_image_open(const std::filesystem::path& path, std::vector<DiscTrack>* tracks);

int chd_image_read_cooked(ChdImage* image, u32 lba, u8* out);
int chd_image_read_raw(ChdImage* image, u32 lba, u8* out);

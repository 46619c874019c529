// The player's disc as one run of 2352-byte sectors by LBA (0 = disc time 00:02:00), whether it is a CHD, a
// cue sheet with its .bin files, or a single data file.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

struct ChdImage;

enum { SECTOR_BYTES = 2352, USER_DATA_BYTES = 2048, SUBQ_BYTES = 12 };

struct DiscTrack {
    u32 number;
    u8 audio;
    u32 index1_lba;
    u32 pregap_lba;
};

struct DiscTrackFile {
    int file; // -1 = music of which nothing was copied: silence
    u32 sector_count;
    u8 raw; // 2352-byte sectors, else 2048
};

struct DiscSegment {
    u32 first_lba;
    u32 count;
    i32 file_index; // -1 = a gap that reads as zeros
    u32 file_sector;
};

struct DiscImage {
    u8 open = 0;
    std::string volume_id;
    std::filesystem::path image_path; // of several files, the first
    u32 root_lba = 0;                 // 0 = no file system
    u32 root_size = 0;
    std::vector<DiscTrack> tracks;
    std::vector<DiscTrackFile> files;
    std::vector<DiscSegment> segments;
    u32 sector_count = 0;
    std::unique_ptr<ChdImage> chd;

    DiscImage();
    ~DiscImage();
};

// Opens a data file and measures it; 0 when it is no file, or empty. The caller closes `file`. Music has
// whole sectors whatever the file's length, and a file without any is a short silence; an incomplete sector
// at the end is left out.
int disc_track_file_open(DiscTrackFile* track_file, const std::filesystem::path& path, int only_audio = 0);

// Each answers 1 on success and 0 on failure, and never throws or prints.
int disc_image_open(DiscImage* image, const std::filesystem::path& path);
void disc_image_close(DiscImage* image);
DiscImage* disc_image_create(const char* path);
void disc_image_free(DiscImage* image);

int disc_image_read_cooked(DiscImage* image, u32 lba, u8* out); // 2048 bytes
int disc_image_read_raw(DiscImage* image, u32 lba,
                        u8* out);                        // 2352 bytes; fails when only user data is stored
int disc_image_subq(DiscImage* image, u32 lba, u8* out); // 12 bytes

// Positions as discs and drives write them: minutes, seconds and frames of 1/75 s, two decimal digits a byte.
u8 to_bcd(u32 value);
void put_bcd_time(u8* out, i32 sectors); // below 0 is 0

// Where a whole data sector holds its 2048 bytes of user data.
const u8* disc_sector_user_data(const u8* sector);

u32 disc_sector_count(const DiscImage* image);
u32 disc_track_count(const DiscImage* image);
u32 disc_track_start(const DiscImage* image, u32 track);
u32 disc_track_pregap_start(const DiscImage* image, u32 track);
int disc_track_is_audio(const DiscImage* image, u32 track);

// Changes a sector just read; `raw` = all 2352 bytes, else 2048 of user data. Null = discs stay as they are.
extern void (*disc_sector_patch)(const DiscImage* image, u32 lba, int raw, u8* sector);
// As the reads above, with these changes.
int disc_read_sector(DiscImage* image, u32 lba, u8* out);
int disc_read_sector_raw(DiscImage* image, u32 lba, u8* out, u32 length);
int disc_read_subq(DiscImage* image, u32 lba, u8* out, u32 length);

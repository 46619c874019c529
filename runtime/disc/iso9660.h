// Files of an open disc without the emulated console: start-up reads the boot file's name, identification the
// serial. Only the root folder and the folders in it are looked at; names compare without regard to case.
#pragma once

#include "disc/disc_image.h"

struct IsoDirEntry {
    std::string name; // without the version suffix ";1"
    u32 lba;
    u32 size;
    u8 directory;
};

// Volume name and root folder into the image; 0 when the disc has no file system.
int iso9660_read_volume(DiscImage* image);

// Empty when there is nothing to list or a sector cannot be read.
std::vector<IsoDirEntry> iso9660_read_directory(DiscImage* image, u32 lba, u32 size);
std::vector<IsoDirEntry> iso9660_list_directory(DiscImage* image, const std::string& name); // "" = the root

// The first sector behind the data track. Where music follows, its sectors move up behind a track that is too
// short.
u32 iso9660_data_end(const DiscImage* image);
// The image ends within a file, and before its own volume does. What a healthy disc lists far behind its end,
// such as music or files that only take up room, doesn't count.
int iso9660_is_cut(DiscImage* image);

// A path is NAME or FOLDER/NAME, with either slash and without ";1".
int iso9660_find(DiscImage* image, const std::string& path, IsoDirEntry* entry);
// The bytes read: at most `maximum`, fewer when a sector cannot be read.
u32 iso9660_read_file(DiscImage* image, const std::string& path, void* buffer, u32 maximum);

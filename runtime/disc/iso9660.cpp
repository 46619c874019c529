// Everything that a disc says about itself is checked before it is used.
#include "disc/iso9660.h"

#include "base/letter_case.h"

#include <algorithm>
#include <cstring>

static u32 read_u32(const u8* bytes) {
    // Little-endian. The cast keeps a top byte of 0x80 or more from being shifted into the sign of
    // an int.
    return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | (u32)bytes[3] << 24;
}

// Rounds up: 2048 bytes are 1 sector, 2049 are 2. In 32 bits a size near 4 GB would wrap to almost
// nothing.
static u64 sectors_of(u32 bytes) { return ((u64)bytes + USER_DATA_BYTES - 1) / USER_DATA_BYTES; }

int iso9660_read_volume(DiscImage* image) {
    u8 sector[USER_DATA_BYTES];
    // On failure the image keeps its former volume name and root folder.
    if (!disc_read_sector(image, 16, sector) || memcmp(sector, "\1CD001", 6)) return 0;
    image->volume_id.clear();
    // Spaces are dropped inside the name as well as behind it: "AB CD" becomes "ABCD".
    for (int i = 40; i < 72; i++)
        if (sector[i] && sector[i] != ' ') image->volume_id += (char)sector[i];
    // The root folder's record starts at byte 156, so these are its bytes 2 and 10, the same
    // fields that read_records takes.
    image->root_lba = read_u32(sector + 158);
    image->root_size = read_u32(sector + 166);
    return 1;
}

// One sector's records; 0 at the end of the folder.
static int read_records(const u8* sector, u32 length, std::vector<IsoDirEntry>* listing) {
    // Only a sector that starts with a zero length ends the folder. A zero further on ends just
    // this sector, as records don't cross into the next.
    if (!sector[0]) return 0;
    for (u32 at = 0; at < length && sector[at];) {
        const u8* record = sector + at;
        const u32 record_length = record[0];
        // A record that runs over the sector's end stops the listing; entries found before it are
        // kept.
        if (at + record_length > USER_DATA_BYTES) return 0;
        at += record_length;
        // Too short to hold a name. `at` has already moved on, so the loop can't stick here.
        if (record_length < 33) continue;
        const char* name = (const char*)record + 33;
        // A name can't claim more than its record holds: 20 bytes in a record of 40 are cut to 7.
        const u32 name_length = std::min<u32>(record[32], record_length - 33);
        if (!name_length || (name_length == 1 && (u8)name[0] < 2))
            continue; // the folder itself and its parent
        listing->push_back({std::string(name, std::find(name, name + name_length, ';')), read_u32(record + 2),
                            read_u32(record + 10), (u8)(record[25] >> 1 & 1)});
    }
    return 1;
}

std::vector<IsoDirEntry> iso9660_read_directory(DiscImage* image, u32 lba, u32 size) {
    const u64 sectors = sectors_of(size);
    // The sum is 64 bits wide, so a huge address or size can't wrap past this check.
    if (!lba || !size || lba + sectors > disc_sector_count(image)) return {};
    std::vector<IsoDirEntry> listing;
    for (u32 i = 0; i < sectors; i++) {
        u8 sector[USER_DATA_BYTES];
        if (!disc_read_sector(image, lba + i, sector)) return {};
        // The last sector counts only as far as the size goes: 3000 bytes are 2048, then 952.
        if (!read_records(sector, std::min<u32>(size - i * USER_DATA_BYTES, USER_DATA_BYTES), &listing))
            break;
    }
    return listing;
}

std::vector<IsoDirEntry> iso9660_list_directory(DiscImage* image, const std::string& name) {
    std::vector<IsoDirEntry> root = iso9660_read_directory(image, image->root_lba, image->root_size);
    if (name.empty()) return root;
    // A folder recorded with size 0 is still read as one sector, since iso9660_read_directory
    // would return nothing for it.
    for (const IsoDirEntry& entry : root)
        if (entry.directory && ascii_upper(entry.name) == ascii_upper(name))
            return iso9660_read_directory(image, entry.lba, entry.size ? entry.size : (u32)USER_DATA_BYTES);
    return {};
}

u32 iso9660_data_end(const DiscImage* image) {
    for (u32 track = 2; track <= disc_track_count(image); track++)
        if (disc_track_is_audio(image, track)) return disc_track_pregap_start(image, track);
    return disc_sector_count(image);
}

int iso9660_is_cut(DiscImage* image) {
    enum { FOLDER_SECTORS_MAX = 4096 }; // of all folders: one that holds itself would never end
    const u64 end = iso9660_data_end(image);
    u8 volume[USER_DATA_BYTES];
    // A volume that fits before the end can't be cut, which spares the walk through the folders.
    if (!image->root_lba || !disc_read_sector(image, 16, volume) || read_u32(volume + 80) <= end) return 0;
    std::vector<IsoDirEntry> folders{{"", image->root_lba, image->root_size, 1}};
    u64 folder_sectors = 0;
    // The list grows while it is walked, so it goes by index: push_back may move the elements and
    // would invalidate an iterator.
    for (size_t i = 0; i < folders.size(); i++) {
        folder_sectors += sectors_of(folders[i].size);
        if (folder_sectors > FOLDER_SECTORS_MAX) return 0;
        for (const IsoDirEntry& entry : iso9660_read_directory(image, folders[i].lba, folders[i].size)) {
            if (entry.directory)
                folders.push_back(entry);
            else if (entry.lba < end && entry.lba + sectors_of(entry.size) > end)
                return 1;
        }
    }
    return 0;
}

int iso9660_find(DiscImage* image, const std::string& path, IsoDirEntry* entry) {
    size_t separator = path.find('/');
    if (separator == std::string::npos) separator = path.find('\\');
    const bool in_folder = separator != std::string::npos;
    const std::string name = ascii_upper(in_folder ? path.substr(separator + 1) : path);
    for (const IsoDirEntry& candidate :
         iso9660_list_directory(image, in_folder ? path.substr(0, separator) : std::string()))
        if (ascii_upper(candidate.name) == name) {
            *entry = candidate;
            return 1;
        }
    return 0;
}

u32 iso9660_read_file(DiscImage* image, const std::string& path, void* buffer, u32 maximum) {
    IsoDirEntry entry;
    if (!buffer || !iso9660_find(image, path, &entry)) return 0;
    const u32 wanted = std::min(maximum, entry.size);
    u32 copied = 0;
    for (u64 lba = entry.lba; copied < wanted && lba < disc_sector_count(image); lba++) {
        // Sectors pass through a local buffer because the caller's may have room for only part of
        // the last one.
        u8 sector[USER_DATA_BYTES];
        if (!disc_read_sector(image, (u32)lba, sector)) break;
        const u32 part = std::min<u32>(wanted - copied, USER_DATA_BYTES);
        memcpy((u8*)buffer + copied, sector, part);
        copied += part;
    }
    return copied;
}

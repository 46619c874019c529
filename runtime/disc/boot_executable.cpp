// SYSTEM.CNF says which file the console starts.
#include "disc/boot_executable.h"

#include "disc/iso9660.h"

#include <algorithm>
#include <cstring>

// "BOOT = cdrom:\FOLDER\GAME.EXE;1" names GAME.EXE.
static std::string boot_file_name(DiscImage* disc) {
    char text[2048] = "";
    const u32 length = iso9660_read_file(disc, "SYSTEM.CNF", text, sizeof text - 1);
    text[std::min<u32>(length, sizeof text - 1)] = 0;
    const char* device = strcasestr(text, "cdrom:");
    if (!device) return {};
    const char* start = device + strlen("cdrom:");
    start += strspn(start, "\\/");
    const std::string path(start, std::min<size_t>(strcspn(start, "\t\n\r ;"), 65));
    return path.substr(path.find_last_of("\\/") + 1);
}

bool boot_executable_is_cut(const std::filesystem::path& path) {
    DiscImage disc;
    IsoDirEntry entry;
    if (!disc_image_open(&disc, path) || !iso9660_find(&disc, boot_file_name(&disc), &entry)) return false;
    const u32 sectors = (entry.size + USER_DATA_BYTES - 1) / USER_DATA_BYTES;
    u8 last[USER_DATA_BYTES];
    return sectors && (entry.lba + sectors > iso9660_data_end(&disc) ||
                       !disc_image_read_cooked(&disc, entry.lba + sectors - 1, last));
}

std::vector<u8> read_boot_executable(const std::filesystem::path& path, std::string& name) {
    DiscImage disc;
    if (path.empty() || !disc_image_open(&disc, path)) return {};
    IsoDirEntry entry;
    if (name.empty() || !iso9660_find(&disc, name, &entry)) name = boot_file_name(&disc);
    if (name.empty() || !iso9660_find(&disc, name, &entry)) return {};
    if (entry.size <= EXE_HEADER_BYTES || entry.size > EXE_BYTES_MAX) return {}; // the disc's word alone
    std::vector<u8> bytes(entry.size);
    bytes.resize(iso9660_read_file(&disc, name, bytes.data(), entry.size));
    return bytes;
}

// Hand-made ISO9660 sectors, for the folders that no honest tool writes.
#pragma once

#include "base/types.h"

#include <string>

inline std::string iso_number(u32 value) { // little-endian, then big-endian
    std::string bytes(8, '\0');
    for (int i = 0; i < 4; i++) bytes[i] = bytes[7 - i] = (char)(value >> 8 * i);
    return bytes;
}

inline std::string iso_record(const std::string& name, u32 lba, u32 size, bool folder = false) {
    std::string record = std::string(2, '\0') + iso_number(lba) + iso_number(size) + std::string(7, '\0') +
                         (folder ? '\2' : '\0') + std::string(6, '\0') + (char)name.size() + name;
    record.resize((record.size() + 1) / 2 * 2);
    record[0] = (char)record.size();
    return record;
}

// Puts a volume descriptor with this root folder into sector 16.
inline void iso_put_volume(std::string* image, const std::string& volume, u32 root_lba, u32 root_size) {
    image->replace(16 * 2048, 7, std::string("\1CD001\1", 7));
    image->replace(16 * 2048 + 40, 32, (volume + std::string(32, ' ')).substr(0, 32));
    image->replace(16 * 2048 + 156, 34, iso_record(std::string(1, '\0'), root_lba, root_size, true));
}

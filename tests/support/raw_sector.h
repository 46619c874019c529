// The first 24 bytes of a Mode 2 sector, as a disc image with whole sectors holds them.
#pragma once

#include "base/types.h"

#include <string>

inline u8 bcd(u32 value) { return (u8)(value / 10 * 16 + value % 10); }

// Sync mark, address and subheader; `submode` 8 is data.
inline std::string sector_head(u32 lba, u8 submode = 8) {
    std::string head("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 12);
    for (u8 byte : {bcd((lba + 150) / 4500), bcd((lba + 150) / 75 % 60), bcd((lba + 150) % 75), (u8)2})
        head += (char)byte;
    for (u8 byte : {(u8)0, (u8)0, submode, (u8)0, (u8)0, (u8)0, submode, (u8)0}) head += (char)byte;
    return head;
}

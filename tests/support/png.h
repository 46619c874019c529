// Writes pictures of 0xAARRGGBB words as PNG files, for people to look at what a test has drawn.
#pragma once

#include "base/types.h"

#include <cstdio>
#include <string>
#include <vector>
#include <zlib.h>

// Answers whether the whole file was written.
inline bool write_png(const std::string& path, const u32* pixels, u32 width, u32 height) {
    // PNG numbers are big-endian: 640 becomes 00 00 02 80.
    const auto put_u32 = [](std::vector<u8>& to, u32 value) {
        for (int shift = 24; shift >= 0; shift -= 8) to.push_back((u8)(value >> shift));
    };
    std::vector<u8> rows;
    // One filter byte a row and three bytes a pixel: a picture 2 wide and 3 high takes 3 * 7 = 21.
    rows.reserve((size_t)height * (1 + 3 * width));
    for (u32 y = 0; y < height; y++) {
        rows.push_back(0); // no filter
        for (u32 x = 0; x < width; x++) {
            const u32 pixel = pixels[(size_t)y * width + x];
            rows.insert(rows.end(), {(u8)(pixel >> 16), (u8)(pixel >> 8), (u8)pixel});
        }
    }
    // The bound is the worst case; compress2 puts the true size into packed_size, and the rest is
    // cut off below.
    uLongf packed_size = compressBound(rows.size());
    std::vector<u8> packed(packed_size);
    if (compress2(packed.data(), &packed_size, rows.data(), rows.size(), Z_BEST_SPEED) != Z_OK) return false;
    packed.resize(packed_size);

    std::vector<u8> header;
    put_u32(header, width);
    put_u32(header, height);
    header.insert(header.end(), {8, 2, 0, 0, 0}); // 8 bits a channel, RGB

    std::vector<u8> file{0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    // A chunk is length, type, data and checksum. The length counts the data alone, while the
    // checksum covers type and data, so start lies behind the length.
    const auto put_chunk = [&](const char* type, const std::vector<u8>& data) {
        put_u32(file, (u32)data.size());
        const size_t start = file.size();
        file.insert(file.end(), type, type + 4);
        file.insert(file.end(), data.begin(), data.end());
        put_u32(file, (u32)crc32(0, &file[start], (uInt)(file.size() - start)));
    };
    put_chunk("IHDR", header);
    put_chunk("IDAT", packed);
    put_chunk("IEND", {});

    FILE* out = std::fopen(path.c_str(), "wb");
    if (!out) return false;
    const bool written = std::fwrite(file.data(), 1, file.size(), out) == file.size();
    // fclose comes first so that the file is closed after a failed write too; it also reports what
    // goes wrong when the buffer is flushed.
    return std::fclose(out) == 0 && written;
}

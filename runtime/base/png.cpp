// Signature, then chunks: each its length, type, data and checksum, all numbers with the high byte first.
#include "base/png.h"

#include <cstdio>
#include <filesystem>
#include <vector>
#include <zlib.h>

using Bytes = std::vector<u8>;

static void put_u32(Bytes& to, u32 value) {
    for (int shift = 24; shift >= 0; shift -= 8) to.push_back((u8)(value >> shift));
}

static bool put_chunk(FILE* file, const char* type, const Bytes& data) {
    Bytes length, sum;
    put_u32(length, (u32)data.size());
    const uLong type_sum = crc32(0, (const u8*)type, 4);
    put_u32(sum, (u32)(data.empty() ? type_sum : crc32(type_sum, data.data(), (uInt)data.size())));
    return fwrite(length.data(), 4, 1, file) == 1 && fwrite(type, 4, 1, file) == 1 &&
           (data.empty() || fwrite(data.data(), data.size(), 1, file) == 1) &&
           fwrite(sum.data(), 4, 1, file) == 1;
}

// Each row begins with its filter: none.
static Bytes rgb_rows(const u32* pixels, u32 width, u32 height) {
    Bytes rows((size_t)height * (1 + 3 * (size_t)width));
    u8* out = rows.data();
    for (u32 y = 0; y < height; y++) {
        *out++ = 0;
        for (u32 x = 0; x < width; x++, pixels++) {
            *out++ = (u8)(*pixels >> 16);
            *out++ = (u8)(*pixels >> 8);
            *out++ = (u8)*pixels;
        }
    }
    return rows;
}

bool write_png(const std::string& path, const u32* pixels, u32 width, u32 height) {
    const Bytes rows = rgb_rows(pixels, width, height);
    uLongf size = compressBound(rows.size());
    Bytes packed(size);
    if (compress2(packed.data(), &size, rows.data(), rows.size(), Z_NO_COMPRESSION) != Z_OK) return false;
    packed.resize(size);
    Bytes header;
    put_u32(header, width);
    put_u32(header, height);
    header.insert(header.end(), {8, 2, 0, 0, 0}); // 8 bits a channel, RGB

    FILE* file = fopen(path.c_str(), "wb");
    if (!file) return false;
    const bool written = fwrite("\x89PNG\r\n\x1A\n", 8, 1, file) == 1 && put_chunk(file, "IHDR", header) &&
                         put_chunk(file, "IDAT", packed) && put_chunk(file, "IEND", {});
    if (fclose(file) == 0 && written) return true;
    std::error_code error; // half a picture is of no use; a device that was full stays
    if (std::filesystem::is_regular_file(path, error)) std::filesystem::remove(path, error);
    return false;
}

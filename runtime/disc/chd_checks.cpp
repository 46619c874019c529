// Reads the few fields of the header that say where the file's chains and maps are, and follows them.
#include "disc/chd_checks.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

enum {
    METADATA_ENTRIES_MAX = 1000,
    COPIES_IN_A_ROW_MAX = 100, // each costs a call in libchdr
    FRAMES_MAX =
        DISC_FRAMES_MAX + 99 * 4 + CHD_HUNK_BYTES_MAX / CHD_FRAME_BYTES, // tracks and hunks are padded
};

static u64 big_endian(const u8* bytes, int count) {
    u64 value = 0;
    while (count--) value = value << 8 | *bytes++;
    return value;
}

static bool read_at(int file, u64 position, void* out, size_t length) {
    return position <= INT64_MAX && pread(file, out, length, (off_t)position) == (ssize_t)length;
}

// An entry is tag, flags and length, then the position of the next.
static bool metadata_ends(int file, u64 position) {
    u8 entry[16];
    for (int entries = 0; position; entries++) {
        if (entries == METADATA_ENTRIES_MAX || !read_at(file, position, entry, sizeof entry)) return false;
        position = big_endian(entry + 8, 8);
    }
    return true;
}

// `source` is the hunk that `hunk` repeats.
static bool add_copy(std::vector<u8>& copies, u32 hunk, u64 source) {
    if (source >= hunk || copies[source] == COPIES_IN_A_ROW_MAX) return false;
    copies[hunk] = (u8)(copies[source] + 1);
    return true;
}

// Versions 3 and 4: for each hunk 8 bytes of position, checksum, length and kind.
static bool old_map_is_sound(int file, u64 position, u32 hunks) {
    enum { COMPRESSED = 1, COPY = 4 };
    std::vector<u8> copies(hunks), map((size_t)hunks * 16);
    if (!read_at(file, position, map.data(), map.size())) return false;
    for (u32 hunk = 0; hunk < hunks; hunk++) {
        const u8 *entry = &map[(size_t)hunk * 16], kind = entry[15] & 15;
        if (kind < COMPRESSED || kind > COPY) return false;
        if (kind == COPY && !add_copy(copies, hunk, big_endian(entry, 8))) return false;
    }
    return true;
}

int chd_map_is_sound(const u8* map, u32 hunks) {
    enum { UNCOMPRESSED = 4, COPY = 5 };
    std::vector<u8> copies(hunks);
    for (u32 hunk = 0; hunk < hunks; hunk++) {
        const u8* entry = map + (size_t)hunk * 12;
        if (entry[0] > COPY) return false; // of another file: there is none
        if (entry[0] == COPY && !add_copy(copies, hunk, big_endian(entry + 4, 6))) return false;
    }
    return true;
}

// The packed map of a version 5 file begins with the widths of its fields.
static bool map_fields_fit(int file, u64 map) {
    u8 header[16];
    return read_at(file, map, header, sizeof header) && std::max({header[12], header[13], header[14]}) <= 32;
}

static bool header_is_sound(int file) {
    u8 header[124] = {};
    if (!read_at(file, 0, header, 108) || memcmp(header, "MComprHD", 8)) return false;
    const u32 length = (u32)big_endian(header + 8, 4), version = (u32)big_endian(header + 12, 4);
    if (version < 3 || version > 5) return false; // older ones are hard disks
    const u64 bytes = big_endian(header + (version == 5 ? 32 : 28), 8);
    const u64 metadata = big_endian(header + (version == 5 ? 48 : 36), 8);
    const u64 hunk_bytes = big_endian(header + (version == 5 ? 56 : version == 4 ? 44 : 76), 4);
    if (!hunk_bytes || hunk_bytes % CHD_FRAME_BYTES || hunk_bytes > CHD_HUNK_BYTES_MAX ||
        bytes > (u64)FRAMES_MAX * CHD_FRAME_BYTES || !metadata_ends(file, metadata))
        return false;
    if (version == 5) return !big_endian(header + 16, 4) || map_fields_fit(file, big_endian(header + 40, 8));
    const u64 hunks = big_endian(header + 24, 4);
    return hunks * hunk_bytes <= (u64)FRAMES_MAX * CHD_FRAME_BYTES &&
           old_map_is_sound(file, length, (u32)hunks);
}

int chd_file_is_sound(const std::filesystem::path& path) {
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) return 0;
    const bool sound = header_is_sound(file);
    close(file);
    return sound;
}

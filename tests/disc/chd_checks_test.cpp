// CHD files made to lead their reader astray. The files are whole and their checksums right, so that only the
// checks stand between them and the memory behind a hunk.
#include "disc/disc_image.h"

#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <ctime>

enum { FRAME_BYTES = 2448, HUNK_BYTES = 8 * FRAME_BYTES };

static std::string number(u64 value, int bytes) {
    std::string text;
    while (bytes--) text += (char)(value >> bytes * 8);
    return text;
}

static std::string padded(std::string text, size_t length) {
    return text + std::string(length - text.size(), '\0');
}

static u16 crc16(const std::string& bytes) { // polynomial 0x1021 from 0xFFFF
    u16 crc = 0xFFFF;
    for (u8 byte : bytes) {
        crc ^= (u16)(byte << 8);
        for (int bit = 0; bit < 8; bit++) crc = (u16)(crc & 0x8000 ? crc << 1 ^ 0x1021 : crc << 1);
    }
    return crc;
}

struct Bits {
    std::string text;
    int count = 0;
    void add(u32 value, int length) {
        while (length--) {
            if (count++ % 8 == 0) text += '\0';
            text.back() = (char)(text.back() | (value >> length & 1) << (7 - (count - 1) % 8));
        }
    }
};

static std::string track_entry(u64 next, int frames) {
    std::string text = "TRACK:1 TYPE:MODE2_RAW SUBTYPE:NONE FRAMES:" + std::to_string(frames) +
                       " PREGAP:0 PGTYPE:MODE1 PGSUB:NONE POSTGAP:0";
    text += '\0';
    return "CHT2" + number(1u << 24 | text.size(), 4) + number(next, 8) + text;
}

enum { COMPRESSED = 0, STORED = 4, COPY = 5 };

struct Hunk {
    int kind;
    u32 value; // the hunk that it repeats, or the length that it claims
};

// The file's version 5: header, one stored hunk of the letter x, metadata, packed map.
struct Chd {
    std::vector<Hunk> hunks;
    int code_length = 4;
    u64 size_claimed = 0;

    std::string map(u64 first_hunk) const {
        Bits bits;
        for (int code = 0; code < 16; code++) {
            bits.add((u32)code_length, 4);
            if (code_length == 1) bits.add(1, 4); // a single one stands as two
        }
        std::string unpacked;
        for (const Hunk& hunk : hunks) bits.add((u32)hunk.kind, 4);
        const u16 content = crc16(std::string(HUNK_BYTES, 'x'));
        for (const Hunk& hunk : hunks) {
            if (hunk.kind == COMPRESSED) bits.add(hunk.value, 24);
            if (hunk.kind == COPY) bits.add(hunk.value, 24);
            if (hunk.kind != COPY) bits.add(content, 16);
            unpacked += (char)hunk.kind;
            unpacked += number(hunk.kind == COPY ? 0 : hunk.kind == STORED ? (u32)HUNK_BYTES : hunk.value, 3);
            unpacked += number(hunk.kind == COPY ? hunk.value : first_hunk, 6);
            unpacked += number(hunk.kind == COPY ? 0 : content, 2);
        }
        return number(bits.text.size(), 4) + number(first_hunk, 6) + number(crc16(unpacked), 2) +
               std::string("\x18\x18\x18\0", 4) + bits.text;
    }

    std::string file(bool endless_metadata = false) const {
        const u64 metadata = 124 + HUNK_BYTES, map_at = metadata + 200;
        const u64 size = size_claimed ? size_claimed : hunks.size() * (u64)HUNK_BYTES;
        std::string header = "MComprHD" + number(124, 4) + number(5, 4) + "cdzl" + std::string(12, '\0') +
                             number(size, 8) + number(map_at, 8) + number(metadata, 8) +
                             number(HUNK_BYTES, 4) + number(FRAME_BYTES, 4);
        std::string entry = track_entry(endless_metadata ? metadata : 0, (int)hunks.size() * 8);
        if (endless_metadata) entry.replace(0, 4, "NOTE");
        return padded(header, 124) + std::string(HUNK_BYTES, 'x') + padded(entry, 200) + map(124) +
               std::string(64, '\0');
    }
};

// Version 4 stores its map plainly: position, checksum, length and kind.
static std::string old_file(u32 copied_hunk) {
    const u64 map_end = 108 + 3 * 16, metadata = map_end + HUNK_BYTES;
    std::string header = "MComprHD" + number(108, 4) + number(4, 4) + number(0, 8) + number(2, 4) +
                         number(2 * HUNK_BYTES, 8) + number(metadata, 8) + number(HUNK_BYTES, 4);
    return padded(header, 108) + number(map_end, 8) + number(0, 4) + number(HUNK_BYTES, 2) +
           std::string("\0\x12", 2) + number(copied_hunk, 8) + number(0, 7) + std::string("\x14", 1) +
           "EndOfListCookie" + std::string(1, '\0') + std::string(HUNK_BYTES, 'x') + track_entry(0, 16);
}

TEST(ChdChecks, FilesThatLeadAstray) {
    TempFolder folder;
    const std::vector<Hunk> stored = {{STORED, 0}};
    std::vector<Hunk> repeated = stored, chained = stored;
    for (u32 hunk = 1; hunk < 1000; hunk++) {
        repeated.push_back({COPY, 0});
        chained.push_back({COPY, hunk - 1});
    }
    std::string wide_fields = Chd{stored}.file();
    wide_fields[124 + HUNK_BYTES + 200 + 12] = '\xFF';
    const struct {
        const char* name;
        std::string bytes;
        int opens, reads;
    } cases[] = {
        {"sound", Chd{stored}.file(), 1, 1},
        {"hunks that repeat an earlier one", Chd{repeated}.file(), 1, 1},
        {"sixteen codes of one bit", Chd{stored, 1}.file(), 0, 0},
        {"a hunk longer than a hunk", Chd{{{COMPRESSED, 0xFFFFFF}}}.file(), 1, 0},
        {"a hunk that repeats itself", Chd{{{STORED, 0}, {COPY, 1}}}.file(), 0, 0},
        {"a hunk that repeats a later one", Chd{{{COPY, 1}, {STORED, 0}}}.file(), 0, 0},
        {"a thousand copies of copies", Chd{chained}.file(), 0, 0},
        {"a map of fields of 255 bits", wide_fields, 0, 0},
        {"a note that names itself as the next", Chd{stored}.file(true), 0, 0},
        {"a disc of a million terabytes", Chd{stored, 4, 1ull << 60}.file(), 0, 0},
        {"version 4", old_file(0), 1, 1},
        {"version 4, a hunk that repeats itself", old_file(1), 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::clock_t start = std::clock(); // of the processor
        DiscImage image;
        ASSERT_EQ(disc_image_open(&image, folder.write("disc.chd", c.bytes)), c.opens);
        u8 sector[USER_DATA_BYTES] = {};
        const u32 last = c.opens ? disc_sector_count(&image) - 1 : 0;
        EXPECT_EQ(disc_image_read_cooked(&image, last, sector), c.reads);
        EXPECT_EQ(sector[0], c.reads ? 'x' : 0);
        EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
    }
}

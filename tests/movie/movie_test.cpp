// A movie of our own maker, through ffmpeg's decoder and through the console's. The two round coefficients
// differently, so that a pixel in a hundred may be two or three levels off; all others agree within one.
#include "movie/mdec.h"

#include "support/files.h"
#include "support/raw_sector.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

extern "C" {
#include "movie_codes.h"
#include "movie_format.h"
}

enum { WIDTH = 96, HEIGHT = 64, FRAMES = 6, SECTORS = 4, BLOCKS = WIDTH * HEIGHT / 256 * 6 };

static void set_tables() {
    static const i16 scale[64] = {MOVIE_SCALE};
    static const u8 quantisation[64] = {MOVIE_QUANTISATION};
    mdec_write(0x1F801820, 0x60000000);
    for (int i = 0; i < 64; i += 2) mdec_write(0x1F801820, (u16)scale[i] | (u32)(u16)scale[i + 1] << 16);
    mdec_write(0x1F801820, 0x40000000);
    for (int i = 0; i < 64; i += 4) {
        u32 word;
        memcpy(&word, quantisation + i, 4);
        mdec_write(0x1F801820, word);
    }
}

// All blocks of a frame as grey pictures of 8 x 8, in the order of the stream.
static std::vector<u8> decode_grey(const std::vector<u16>& codes) {
    std::vector<u8> pixels;
    mdec_write(0x1F801820, 0x28000000 | (u32)codes.size() / 2);
    for (size_t i = 0; i < codes.size(); i += 2) mdec_write(0x1F801820, codes[i] | (u32)codes[i + 1] << 16);
    while (mdec_out_pending()) {
        const u32 word = mdec_read(0x1F801820);
        for (int i = 0; i < 4; i++) pixels.push_back((u8)(word >> 8 * i));
    }
    return pixels;
}

// Where block `number` of the stream begins in ffmpeg's planar frame, and how long the plane's lines are.
static size_t place_of(int number, int& stride) {
    const int macroblock = number / 6, part = number % 6, x = macroblock / (HEIGHT / 16),
              y = macroblock % (HEIGHT / 16);
    const size_t luma = WIDTH * HEIGHT, chroma = luma / 4;
    stride = part < 2 ? WIDTH / 2 : WIDTH;
    if (part == 0) return luma + chroma + (size_t)(y * 8 * stride + x * 8); // Cr is the last plane
    if (part == 1) return luma + (size_t)(y * 8 * stride + x * 8);
    return (size_t)((y * 16 + (part - 2) / 2 * 8) * stride + x * 16 + (part - 2) % 2 * 8);
}

static std::string raw_sectors(const std::string& movie) {
    std::string sectors;
    for (size_t at = 0; at < movie.size(); at += 2048)
        sectors += sector_head((u32)at / 2048) + movie.substr(at, 2048) + std::string(280, '\0');
    return sectors;
}

TEST(Movie, EveryPlaneWithinOneLevelOfFfmpegs) {
    const std::string folder = std::string(OUT_FOLDER) + "/movie_test";
    std::filesystem::create_directories(folder);
    const std::string make =
        "ffmpeg -v error -f lavfi -i testsrc2=size=96x64:rate=15 -frames:v 6 -pix_fmt rgb24 -f rawvideo - | " MOVIE_MAKER
        " 96 64 4 > '" +
        folder + "/movie.str'";
    ASSERT_EQ(system(make.c_str()), 0);
    const std::string movie = read_file(folder + "/movie.str");
    ASSERT_EQ(movie.size(), (size_t)FRAMES * SECTORS * 2048);
    write_file(folder + "/movie.bin", raw_sectors(movie));
    ASSERT_EQ(system(("ffmpeg -v error -y -f psxstr -i '" + folder + "/movie.bin' -f rawvideo '" + folder +
                      "/ffmpeg.yuv'")
                         .c_str()),
              0);
    const std::string expected = read_file(folder + "/ffmpeg.yuv");
    ASSERT_EQ(expected.size(), (size_t)FRAMES * WIDTH * HEIGHT * 3 / 2);

    int beyond_one = 0;
    mdec_init();
    set_tables();
    for (size_t frame = 0; frame < FRAMES; frame++) {
        std::vector<u16> packed(SECTORS * MOVIE_SECTOR_BYTES / 2), codes(0x10000);
        for (size_t sector = 0; sector < SECTORS; sector++)
            memcpy(&packed[sector * MOVIE_SECTOR_BYTES / 2], &movie[(frame * SECTORS + sector) * 2048 + 32],
                   MOVIE_SECTOR_BYTES);
        const int count =
            movie_unpack(packed.data(), (int)packed.size(), BLOCKS, codes.data(), (int)codes.size());
        ASSERT_GT(count, 0);
        codes.resize((size_t)count);
        const std::vector<u8> pixels = decode_grey(codes);
        ASSERT_GE(pixels.size(), (size_t)BLOCKS * 64);
        for (int block = 0; block < BLOCKS; block++) {
            int stride;
            const u8* wanted = (const u8*)&expected[frame * WIDTH * HEIGHT * 3 / 2 + place_of(block, stride)];
            for (int i = 0; i < 64; i++) {
                const int off =
                    std::abs(pixels[(size_t)block * 64 + (size_t)i] - wanted[i / 8 * stride + i % 8]);
                ASSERT_LE(off, 3) << "frame " << frame << " block " << block << " pixel " << i;
                beyond_one += off > 1;
            }
        }
    }
    EXPECT_LT(beyond_one, (int)expected.size() / 100);
}

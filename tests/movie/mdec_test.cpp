// The movie decoder through its registers, against pictures worked out in double precision.
#include "movie/mdec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

enum { DATA = 0x1F801820, CONTROL = 0x1F801824 };
static const double PI = std::acos(-1.0);

struct Mdec : testing::Test {
    Mdec() {
        mdec_init();
        mdec_write(CONTROL, 0x80000000);
        mdec_write(DATA, 0x60000000); // the scale table that every game sends
        for (int i = 0; i < 64; i += 2) mdec_write(DATA, scale_entry(i) | scale_entry(i + 1) << 16);
        mdec_write(DATA, 0x40000001);
        for (int i = 0; i < 32; i++) mdec_write(DATA, 0x02020202);
    }
    static u32 scale_entry(int i) {
        const int frequency = i / 8, place = i % 8;
        const double size = frequency ? std::sqrt(0.25) : std::sqrt(0.125);
        return (u16)(i16)std::lround(65536 * size * std::cos((2 * place + 1) * frequency * PI / 16));
    }
    static void decode(u32 command, const std::vector<u16>& codes) {
        mdec_write(DATA, 0x20000000 | command | (u32)(codes.size() + 1) / 2);
        for (size_t i = 0; i < codes.size(); i += 2)
            mdec_write(DATA, codes[i] | (i + 1 < codes.size() ? codes[i + 1] : 0xFE00) << 16);
    }
    static std::vector<u8> output() {
        std::vector<u8> bytes;
        while (mdec_out_pending()) {
            const u32 word = mdec_read(DATA);
            for (int i = 0; i < 4; i++) bytes.push_back((u8)(word >> 8 * i));
        }
        return bytes;
    }
};

enum {
    GREY_8BIT = 1 << 27,
    COLOUR_24BIT = 2 << 27,
    COLOUR_15BIT = 3 << 27,
    SIGNED = 1 << 26,
    MASK = 1 << 25
};
static u16 code(int run_or_scale, int level) { return (u16)(run_or_scale << 10 | (level & 0x3FF)); }

TEST_F(Mdec, StatusFollowsTheCommand) {
    mdec_write(CONTROL, 0x80000000);
    EXPECT_EQ(mdec_read(CONTROL), 0x8604FFFFu);
    mdec_write(CONTROL, 0x60000000);
    EXPECT_EQ(mdec_read(CONTROL), 0x9604FFFFu) << "ready for DMA in";
    mdec_write(DATA, 0x30000002);
    EXPECT_EQ(mdec_read(CONTROL) & 0xFFFF, 1u);
    mdec_write(DATA, 0xFE000000);
    EXPECT_EQ(mdec_read(CONTROL) & 0xFFFF, 0u);
    mdec_write(CONTROL, 0x80000000);
    decode(GREY_8BIT, {code(1, 100), 0xFE00});
    EXPECT_EQ(mdec_read(CONTROL) >> 29, 2u) << "output waits, nothing more can come in";
    const u32 words[2] = {0x28000000, 0x28000000};
    EXPECT_EQ(mdec_dma_write(words, 2), 0u);
    EXPECT_EQ(output().size(), 64u);
    EXPECT_EQ(mdec_read(CONTROL) >> 31, 1u);
    decode(GREY_8BIT, {});
    EXPECT_EQ(mdec_read(CONTROL) >> 29 & 1, 0u);
}

// Random coefficients against the textbook transform.
TEST_F(Mdec, GreyBlocksWithinOneLevelOfTheTransform) {
    static const u8 zigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                  12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                  35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                  58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};
    std::mt19937 random(2);
    for (int round = 0; round < 200; round++) {
        double coefficients[64] = {};
        const int scale = 1 + (int)(random() % 8), dc = (int)(random() % 400) - 200;
        std::vector<u16> codes = {code(scale, dc)};
        coefficients[0] = dc * 2;
        for (int n = 0;;) {
            const int run = (int)(random() % 9), level = (int)(random() % 41) - 20;
            if ((n += run + 1) > 62) break;
            codes.push_back(code(run, level));
            coefficients[zigzag[n]] = level * 2 * scale / 8.0;
        }
        codes.push_back(0xFE00);
        // Padding stands in front: behind the last block it would begin one more.
        if (codes.size() % 2) codes.insert(codes.begin(), 0xFE00);
        decode(GREY_8BIT | SIGNED, codes);
        const std::vector<u8> pixels = output();
        ASSERT_EQ(pixels.size(), 64u);
        for (int y = 0; y < 8; y++)
            for (int x = 0; x < 8; x++) {
                double sum = 0;
                for (int v = 0; v < 8; v++)
                    for (int u = 0; u < 8; u++)
                        sum += coefficients[8 * v + u] * (u ? 1 : std::sqrt(0.5)) * (v ? 1 : std::sqrt(0.5)) /
                               4 * std::cos((2 * x + 1) * u * PI / 16) * std::cos((2 * y + 1) * v * PI / 16);
                ASSERT_NEAR((i8)pixels[8 * y + x], std::clamp(sum, -128.0, 127.0), 1.6) << "round " << round;
            }
    }
}

TEST_F(Mdec, ColoursInBothDepths) {
    const std::vector<u16> red = {code(1, 400), 0xFE00, code(1, 0), 0xFE00, code(1, 0), 0xFE00,
                                  code(1, 0),   0xFE00, code(1, 0), 0xFE00, code(1, 0), 0xFE00};
    decode(COLOUR_24BIT, red); // Cr 100: red +140, green -71
    std::vector<u8> pixels = output();
    ASSERT_EQ(pixels.size(), 768u);
    EXPECT_EQ(pixels[0], 255);
    EXPECT_NEAR(pixels[1], 128 - 71, 2);
    EXPECT_EQ(pixels[2], 128);
    decode(COLOUR_15BIT | MASK, red);
    pixels = output();
    ASSERT_EQ(pixels.size(), 512u);
    EXPECT_EQ((pixels[0] | pixels[1] << 8) & 0xFC1F, 0x8000 | 16 << 10 | 31);
    decode(COLOUR_24BIT, {code(1, 400), 0xFE00, code(1, 0), 0xFE00});
    EXPECT_FALSE(mdec_out_pending()) << "half a macroblock gives no picture";
}

TEST_F(Mdec, LoadedStateGoesOnInACommandAndInItsOutput) {
    const auto save_and_load = [] {
        std::vector<u8> block(mdec_state_size());
        mdec_save_state(block.data());
        mdec_init();
        EXPECT_FALSE(mdec_load_state(block.data(), 339));
        ASSERT_TRUE(mdec_load_state(block.data(), (u32)block.size()));
    };
    mdec_write(DATA, 0x20000002 | GREY_8BIT);
    mdec_write(DATA, code(1, 100) | code(0, 50) << 16);
    save_and_load();
    mdec_write(DATA, code(3, -20) | 0xFE000000);
    const std::vector<u8> whole = [] {
        std::vector<u8> first = {(u8)0, 0, 0, 0};
        const u32 word = mdec_read(DATA);
        memcpy(first.data(), &word, 4);
        return first;
    }();
    save_and_load();
    std::vector<u8> pixels = output();
    EXPECT_EQ(pixels.size(), 60u);
    decode(GREY_8BIT, {code(1, 100), code(0, 50), code(3, -20), 0xFE00});
    const std::vector<u8> expected = output();
    EXPECT_TRUE(std::equal(whole.begin(), whole.end(), expected.begin()));
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.end(), expected.begin() + 4));
}

TEST_F(Mdec, BrokenStateBlocksAreHarmless) {
    std::mt19937 random(9);
    mdec_write(DATA, 0x20000010 | COLOUR_24BIT);
    for (int i = 0; i < 10; i++) mdec_write(DATA, random());
    std::vector<u8> good(mdec_state_size());
    mdec_save_state(good.data());
    for (int round = 0; round < 2000; round++) {
        std::vector<u8> block = good;
        for (int change = 0; change < 4; change++) block[random() % 360] = (u8)random();
        if (!mdec_load_state(block.data(), (u32)block.size())) continue;
        for (int i = 0; i < 40; i++) mdec_write(DATA, random());
        output();
    }
}

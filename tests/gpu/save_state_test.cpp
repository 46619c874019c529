// The GPU's block of a save state: what was under way goes on after a load, and no file can lead it astray.
#include "gpu_fixture.h"

#include "board/video_standard.h"
#include "gpu/software/backend.h"

#include <algorithm>
#include <random>
#include <vector>

using SaveState = Gpu;

static std::vector<u8> saved() {
    std::vector<u8> block(gpu_state_size());
    gpu_save_state(block.data());
    return block;
}

static std::vector<u16> picture() { return {gpu_vram, gpu_vram + VRAM_WIDTH * VRAM_HEIGHT}; }

// Runs `words` once straight through, and once with a save, other work and a load at every place.
static void expect_resumable(const std::vector<u32>& words) {
    gpu_init();
    set_drawing_area(0, 0, 1023, 511);
    for (const u32 word : words) gpu_write_gp0(word);
    const std::vector<u16> expected = picture();

    for (size_t cut = 1; cut < words.size(); cut++) {
        gpu_init();
        set_drawing_area(0, 0, 1023, 511);
        for (size_t i = 0; i < cut; i++) gpu_write_gp0(words[i]);
        const std::vector<u8> block = saved();
        std::vector<u16> vram(VRAM_WIDTH * VRAM_HEIGHT);
        active_backend->download_rect(0, 0, VRAM_WIDTH, VRAM_HEIGHT, vram.data());
        gpu_init();
        gp0({0xE2000421, 0xE6000003, 0x62123456, at(0, 0), at(9, 9)});
        ASSERT_TRUE(gpu_load_state(block.data(), (u32)block.size()));
        active_backend->upload_rect(0, 0, VRAM_WIDTH, VRAM_HEIGHT, vram.data());
        for (size_t i = cut; i < words.size(); i++) gpu_write_gp0(words[i]);
        ASSERT_TRUE(picture() == expected) << "cut at word " << cut;
    }
}

TEST_F(SaveState, GoesOnInsideAnything) {
    expect_resumable({0xE6000001, 0xA0000000, at(5, 5), at(3, 3), 0x11112222, 0x33334444, 0x55556666,
                      0x77778888, 0x99990000, 0x60FFFFFF, at(20, 0), at(4, 4)});
    // A blended polyline of colours, then a sprite with a texture window.
    expect_resumable({0x02804020, 0, at(64, 64), 0xE1000020, 0x5A0000FF, at(1, 1), 0x00FF00, at(30, 9),
                      0xFF0000, at(4, 40), 0x55555555, 0xE2000C63, 0xE1000100, 0x65000000, at(70, 0), 0,
                      at(40, 40)});
}

TEST_F(SaveState, LayoutAndVideoStandard) {
    gpu_write_gp1(0x08000008);
    gp0({0x34112233, 0xAABBCCDD}); // a packet that waits for seven more words
    const std::vector<u8> block = saved();
    ASSERT_EQ(block.size(), 288u);
    const auto word = [&](int at) {
        return block[at] | block[at + 1] << 8 | block[at + 2] << 16 | (u32)block[at + 3] << 24;
    };
    EXPECT_EQ(word(21 * 4), 1u) << "PAL";
    EXPECT_EQ(word(35 * 4), 1u) << "collecting";
    EXPECT_EQ(word(36 * 4), 0x34112233u);
    EXPECT_EQ(word(37 * 4), 0xAABBCCDDu);
    EXPECT_EQ(word(53 * 4), 9u) << "words of the packet";

    gpu_set_pal(0);
    EXPECT_FALSE(gpu_load_state(block.data(), 287));
    EXPECT_FALSE(gpu_load_state(block.data(), 289));
    EXPECT_EQ(cycles_per_frame, 564480u);
    EXPECT_TRUE(gpu_load_state(block.data(), 288));
    EXPECT_EQ(cycles_per_frame, 677376u);
}

TEST_F(SaveState, DamagedBlocksAreRefusedOrHarmless) {
    std::mt19937 random(5);
    const std::initializer_list<u32> beginnings[] = {{},
                                                     {0x3C000000, 1, 2},
                                                     {0xA0000000, at(9, 9), at(7, 7), 1},
                                                     {0x58000000, 1},
                                                     {0xC0000000, 0, at(5, 5)}};
    int refused = 0, taken = 0;
    for (const auto& beginning : beginnings) {
        gpu_init();
        gp0(beginning);
        const std::vector<u8> sound = saved();
        for (int round = 0; round < 1000; round++) {
            std::vector<u8> block = sound;
            for (int i = 0; i < 1 + round % 3; i++) block[random() % block.size()] = (u8)random();
            gpu_write_gp1(0x01000000);
            const std::vector<u8> before = saved();
            if (!gpu_load_state(block.data(), (u32)block.size())) {
                refused++;
                ASSERT_EQ(saved(), before) << "a refused block changes nothing";
                continue;
            }
            taken++;
            for (int i = 0; i < 40; i++) {
                gpu_write_gp0(0);
                gpu_read_data();
            }
        }
    }
    EXPECT_GT(refused, 1000);
    EXPECT_GT(taken, 500);
}

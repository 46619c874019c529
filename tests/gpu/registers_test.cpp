// GPUSTAT, GPUREAD and the GP1 commands, VRAM transfers word by word, and the end of a frame.
#include "gpu_fixture.h"

#include "board/interrupts.h"
#include "board/video_standard.h"

using Registers = Gpu;

TEST_F(Registers, StatusShowsTheRegisters) {
    EXPECT_EQ(gpu_read_status(), 0x14800000u);
    const struct {
        u32 command, set, clear;
    } cases[] = {
        {0x03000000, 0, 1u << 23},
        {0x04000002, 1u << 30 | 1u << 25, 1u << 29},
        {0x04000000, 0, 3u << 29 | 1u << 25},
        {0x080000FF, 0x00774000, 0}, // every mode bit, and the reverse flag
        {0x08000000, 0, 0x007F4000},
        {0x40000000, 1u << 23, 0}, // the upper two bits are ignored: a reset
    };
    for (const auto& [command, set, clear] : cases) {
        gpu_write_gp1(command);
        const u32 status = gpu_read_status();
        EXPECT_EQ(status & set, set) << std::hex << command;
        EXPECT_EQ(status & clear, 0u) << std::hex << command;
    }
    gp0({0xE10007FF, 0xE6000003});
    EXPECT_EQ(gpu_read_status() & 0x1FFF, 0x1FFFu);
    const u32 status = gpu_read_status();
    for (const u32 command : {0x09000001u, 0x0F000000u, 0x29000001u}) gpu_write_gp1(command);
    EXPECT_EQ(gpu_read_status(), status);
    EXPECT_EQ(forgiven_count(FORGIVEN_GP1), 3u);
}

TEST_F(Registers, InformationRequests) {
    gp0({0xE2012345, 0xE3000000 | 7 << 10 | 5, 0xE4000000 | 9 << 10 | 8, 0xE5000000 | 0x7FF << 11 | 3});
    const struct {
        u32 request, answer;
    } cases[] = {{2, 0x12345}, {3, 7 << 10 | 5}, {4, 9 << 10 | 8}, {5, 0x7FF << 11 | 3}, {7, 2}, {6, 2},
                 {8, 0}};
    for (const auto& [request, answer] : cases) {
        gpu_write_gp1(0x10000000 | request);
        EXPECT_EQ(gpu_read_data(), answer) << request;
    }
}

TEST_F(Registers, VideoStandardFollowsTheDisplayMode) {
    const u32 changes = get_video_standard_changes();
    gpu_write_gp1(0x08000008);
    gpu_write_gp1(0x08000008);
    EXPECT_EQ(cycles_per_frame, 677376u);
    EXPECT_EQ(get_video_standard_changes(), changes + 1);
    gpu_set_pal(1);
    gpu_write_gp1(0x00000000);
    EXPECT_EQ(cycles_per_frame, 564480u) << "a reset by the guest is NTSC";
    gpu_init();
    EXPECT_EQ(cycles_per_frame, 677376u) << "power-on applies the configured standard";
}

TEST_F(Registers, TransfersWrapAndKeepMaskedPixels) {
    // 3 x 2 pixels around the corner of VRAM, in three words.
    gp0({0xA0000000, at(1022, 511), at(3, 2), 0x00020001, 0x00040003, 0x00060005});
    EXPECT_EQ(gpu.gp0_state, GP0_IDLE);
    EXPECT_EQ(gpu_vram[511 * 1024 + 1022], 1);
    EXPECT_EQ(gpu_vram[511 * 1024], 3);
    EXPECT_EQ(gpu_vram[0], 6);

    gp0({0xE6000001, 0xA0000000, at(0, 0), at(1, 1), 0xFFFF0009}); // the second pixel is dropped
    EXPECT_EQ(gpu_vram[0], 0x8009);
    EXPECT_EQ(gpu_vram[1], 0);
    gp0({0xE6000002, 0xA0000000, at(0, 0), at(2, 1), 0x00070007});
    EXPECT_EQ(gpu_vram[0], 0x8009);
    EXPECT_EQ(gpu_vram[1], 7);

    gp0({0xC0000000, at(1022, 511), at(3, 1)});
    EXPECT_EQ(gpu_read_status() >> 27 & 1, 1u);
    EXPECT_EQ(gpu_read_data(), 0x00020001u);
    gpu_write_gp1(0x01000000); // resets the intake, not the transfer
    EXPECT_EQ(gpu_read_data(), 0x00000003u) << "the last pixel of an odd count stands alone";
    EXPECT_EQ(gpu_read_status() >> 27 & 1, 0u);
    EXPECT_EQ(gpu_read_data(), 3u) << "the latch stays";

    gp0({0xA0000000, 0, 0});
    EXPECT_EQ(gpu.upload_words_left, 262144u);
}

TEST_F(Registers, AnAbandonedUploadStillReachesTheHighResolutionPicture) {
    active_backend->set_internal_scale(2);
    gp0({0xA0000000, at(0, 0), at(4, 4), 0x001F001F, 0x001F001F, 0x001F001F});
    gpu_write_gp1(0x01000000);
    u32 pixels[8 * 4];
    active_backend->read_scaled_rgba(pixels, 32, 0, 0, 4, 2);
    EXPECT_EQ(pixels[7], 0xFFFF0000u);
    EXPECT_EQ(pixels[16 + 3], 0xFFFF0000u) << "the half of the second row that came";
    EXPECT_EQ(pixels[16 + 4], 0xFF000000u);
}

TEST_F(Registers, FrameEnd) {
    static int frames;
    gpu_set_frame_callback([] { frames++; });
    gpu_write_gp1(0x08000020); // interlaced
    const u32 raised = i_stat;
    gpu_vblank();
    EXPECT_EQ(gpu_read_status() & (1u << 31 | 1u << 13), 1u << 31);
    gpu_vblank();
    EXPECT_EQ(gpu_read_status() & (1u << 31 | 1u << 13), 1u << 13);
    EXPECT_EQ(frames, 2);
    EXPECT_EQ(i_stat, raised) << "the frame clock raises the interrupt";
}

TEST_F(Registers, FourRecentDisplayStartsAreRemembered) {
    for (const u32 x : {0, 320, 0, 640, 320, 960, 100}) gpu_write_gp1(0x05000000 | x);
    const i32* recent = gpu_bookkeeping.recent_display_x;
    EXPECT_EQ(std::vector<i32>(recent, recent + 4), (std::vector<i32>{320, 640, 960, 100}));
    EXPECT_EQ(gpu_display_start_change_count(), 6u);
}

TEST_F(Registers, PollHackNeedsAThousandReadsInAFrame) {
    setenv("PSX_POLLHACK_VBLANK", "1", 1);
    i_stat = 0;
    for (int i = 0; i < 999; i++) gpu_read_status();
    gpu_vblank();
    for (int i = 0; i < 999; i++) gpu_read_status();
    EXPECT_EQ(i_stat, 0u);
    gpu_read_status();
    EXPECT_EQ(i_stat, 1u);
}

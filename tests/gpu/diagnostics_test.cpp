// Transfer logs, the sprite trace, and the choice of a renderer.
#include "gpu_fixture.h"

#include "base/host_services.h"
#include "gpu/diagnostics.h"
#include "gpu/hud_analysis.h"
#include "gpu/widescreen_hooks.h"
#include "support/files.h"

#include <algorithm>

using Diagnostics = Gpu;

TEST_F(Diagnostics, TheFirstTransfersAreLogged) {
    for (int i = 0; i < 130; i++) gp0({0xA0000000, at(i, 0), at(3, 1), 0x1111, 0x2222});
    EXPECT_EQ(gpu_upload_log_count(), 128u);
    UploadLogEntry upload;
    EXPECT_FALSE(gpu_upload_log_entry(128, &upload));
    ASSERT_TRUE(gpu_upload_log_entry(127, &upload));
    EXPECT_EQ(upload.x, 127);
    EXPECT_EQ(upload.words[1], 0x2222u);
    EXPECT_EQ(upload.words_seen, 2);
    EXPECT_EQ(gpu_vram[129], 0x1111) << "the transfers themselves go on";

    gp0({0xC0000000, at(5, 0), at(12, 1)});
    for (int i = 0; i < 8; i++) gpu_read_data();
    DownloadLogEntry download;
    ASSERT_TRUE(gpu_download_log_entry(0, &download));
    EXPECT_EQ(download.words[0], 0x11111111u);
    EXPECT_EQ(download.words_seen, 6) << "reads after the end don't count";
}

TEST_F(Diagnostics, SpriteTrace) {
    const std::string path = OUT_FOLDER "/sprite_trace.csv";
    EXPECT_EQ(gpu_sprite_trace_write(0, 9, path.c_str()), 0) << "nothing recorded";
    gpu_sprite_trace_enable(1);
    gp0_set_word_source(0x1234);
    for (frame_number = 1; frame_number <= 3; frame_number++)
        gp0({0x28000000, at(-5, (int)frame_number), at(9, 2), at(3, 4), at(5, 6), 0xE1000000});
    EXPECT_EQ(gpu_sprite_trace_count(), 3u);
    EXPECT_EQ(gpu_sprite_trace_write(2, 2, path.c_str()), 1);
    EXPECT_EQ(read_file(path), "frame,src_addr,cam_x,cam_y,x,y,xmin,xmax,base_x,opcode,tagged\n"
                               "2,0x00001234,0,0,-5,2,-5,9,0,0x28,0\n");
    EXPECT_EQ(gpu_sprite_trace_write(0, 9, "/nowhere/trace.csv"), -1);
    EXPECT_EQ(gpu_sprite_trace_write(0, 9, "/dev/full"), -1);
}

TEST_F(Diagnostics, RendererSelection) {
    EXPECT_EQ(active_backend, &software_backend);
    for (const int kind : {0, 1, 2}) {
        EXPECT_EQ(select_renderer_backend(kind), kind == 1 ? &opengl_backend : &software_backend);
        EXPECT_EQ(renderer_is_opengl(), kind == 1);
    }
    RendererBackend narrow = software_backend;
    narrow.read_wide_surface_rgba = nullptr;
    narrow.fill_wide_margins = nullptr;
    active_backend = &narrow;
    EXPECT_EQ((backend_call<&RendererBackend::read_wide_surface_rgba>((u32*)nullptr, 0, (u32*)nullptr,
                                                                      (u32*)nullptr, 0)),
              0);
    backend_call<&RendererBackend::fill_wide_margins>(0, 0, 1, 0, 3);
    EXPECT_EQ((backend_call<&RendererBackend::get_internal_scale>()), 1);
}

TEST_F(Diagnostics, FilterOfTheStretchedPackets) {
    gp0_set_word_source(0x1000);
    gp0({0x24000000, at(0, 0), 0x7F000000, at(9, 0), 0x00050000, at(0, 9), 0}); // textured, CLUT 7F00, page 5
    const struct {
        NativeWideFilterMode mode;
        u32 lo, hi, value;
        int selected;
    } cases[] = {
        {NW_SOURCE, 0x1000, 0x1000, 0, 1},  {NW_SOURCE, 0x1004, 0x2000, 0, 0}, {NW_CLUT, 0, 0, 0x7F00, 1},
        {NW_CLUT, 0, 0, 0x7F01, 0},         {NW_TEXPAGE, 0, 0, 0x205, 1},      {NW_TAGGED, 0, 0, 0, 0},
        {NW_TEXTURED_UNTAGGED, 0, 0, 0, 1}, {NW_TEXTURED, 0, 0, 0, 1},         {NW_ALL, 0, 0, 0, 1},
        {NW_NOT_TEXTURED, 0, 0, 0, 0}};
    u32 selected = 0;
    for (const auto& c : cases) {
        nw_filter.mode = c.mode, nw_filter.lo = c.lo, nw_filter.hi = c.hi, nw_filter.value = c.value;
        EXPECT_EQ(nw_primitive_selected(), c.selected) << c.mode;
        selected += (u32)c.selected;
    }
    nw_filter.mode = NW_BY_SETTINGS;
    nw_primitive_selected();
    EXPECT_EQ(gpu_nw_counters_take(), selected) << "the usual mode counts nothing";
    EXPECT_EQ(gpu_nw_counters_take(), 0u);
}

TEST_F(Diagnostics, PacketTagsCountForThreeFramesAndTheSameWords) {
    static PacketTag tags[PACKET_TAGS];
    std::copy_n(std::initializer_list<u32>{0x20000000, 1, 2, 3}.begin(), 4, gpu.gp0_fifo);
    tags[3] = {0x4000 * 4, 10, 4, -7, hud_packet_hash(gpu.gp0_fifo, 4), 1}; // three places behind its own
    i32 value = 0;
    const auto found = [&](u32 words, u32 frame) {
        return gpu_packet_tag_lookup(tags, 0x4000 * 4, words, frame, &value);
    };
    EXPECT_TRUE(found(4, 12));
    EXPECT_EQ(value, -7);
    EXPECT_FALSE(found(4, 13));
    EXPECT_FALSE(found(4, 9)) << "from a time that was taken back";
    EXPECT_FALSE(found(3, 12));
    gpu.gp0_fifo[2]++;
    EXPECT_FALSE(found(4, 12));
}

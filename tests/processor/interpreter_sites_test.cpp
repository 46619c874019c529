// Places in game code that the interpreter recognises or is told of, for a wider picture.
#include "bus/memory_bus.h"
#include "gpu/widescreen.h"
#include "processor/anchor_scan.h"
#include "processor/interpreter.h"
#include "processor/interpreter_sites.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "support/drive_guest.h"
#include "widescreen/draw_distance.h"
#include "widescreen/sites.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

// The screen's width divided by 80, and two elements placed from it.
static const std::vector<u32> anchored_code = {
    0x3C081F80, // lui   t0, 0x1F80
    0x95090176, // lhu   t1, 0x176(t0)
    0x3C0A6666, // lui   t2, 0x6666
    0x354A6667, // ori   t2, t2, 0x6667
    0x012A0018, // mult  t1, t2
    0x000957C3, // sra   t2, t1, 31
    0x00006010, // mfhi  t4
    0x000C6143, // sra   t4, t4, 5
    0x018A6023, // subu  t4, t4, t2
    0x2584FFEC, // addiu a0, t4, -20
    0x2585012C, // addiu a1, t4, 300
    0x2586012C, // addiu a2, t4, 300
};

static Anchor anchor_at(const std::vector<u32>& code, u32 position) {
    CodeWindow window{};
    std::copy(code.begin(), code.end(), window.words);
    window.count = code.size();
    window.position = position;
    return find_anchor(window);
}

TEST(InterpreterSites, screen_elements_are_recognised_by_their_arithmetic) {
    for (u32 i = 0; i < anchored_code.size(); i++)
        EXPECT_EQ(anchor_at(anchored_code, i).kind, i == 9 ? 1u : i == 10 ? 2u : 0u) << i;
    EXPECT_EQ(anchor_at(anchored_code, 9).distance, 320);

    const struct {
        u32 place, word;
        const char* what;
    } changes[] = {{1, 0x95090174, "another variable"},
                   {3, 0x354A6668, "another divisor"},
                   {5, 0x10000001, "a branch before the quotient"},
                   {7, 0x000C6103, "another shift"},
                   {10, 0x2585FFEC, "one margin only"}};
    for (const auto& [place, word, what] : changes) {
        std::vector<u32> code = anchored_code;
        code[place] = word;
        if (place == 10) code[11] = word;
        EXPECT_EQ(anchor_at(code, 9).kind, 0u) << what;
    }
}

TEST(InterpreterSites, a_draw_distance_site_bounds_its_register) {
    bare_machine_power_on();
    static const GameModule module{nullptr, 0,       nullptr, 0,       nullptr, 0,
                                   0x10000, 0x10000, 0x20000, nullptr, nullptr};
    game_module = &module;
    enum { SITE = 0x80010004, MOVE = 0x01001021 }; // move v0, t0
    std::vector<DrawDistanceClampSite> sites = {{SITE, MOVE, 8, 100}};
    set_draw_distance_clamp_sites(sites);
    const auto move = [](u32 pc, u32 word, u32 value) {
        u32 next;
        bare_cpu.gpr[8] = value;
        psx_interp_step(&bare_cpu, pc, word, &next);
        return bare_cpu.gpr[2];
    };
    EXPECT_EQ(move(SITE, MOVE, 5000), 5000u);
    EXPECT_TRUE(set_draw_distance_clamp_enabled(1));
    EXPECT_EQ(move(SITE, MOVE, 5000), 100u);
    EXPECT_EQ(move(SITE, MOVE, 99), 99u);
    EXPECT_EQ(move(SITE, MOVE, -5u), -5u); // signed
    EXPECT_EQ(move(SITE + 4, MOVE, 5000), 5000u);
    EXPECT_EQ(move(SITE, 0x01001025, 5000), 5000u); // the site's code has changed
}

// Code that leaves out what lies beyond the screen compares with its width and its height; other code that
// the disc brings to the same place may hold the same branch.
struct DetectedSites : DriveGuest {};

TEST_F(DetectedSites, are_judged_anew_when_the_disc_brings_other_code) {
    enum { PLACE = 0x80100000, BRANCH = 0x04800003, NOP = 0 };    // bltz a0
    const u32 clipping[] = {BRANCH, 0x28820140, 0x28A300F1, NOP}; // slti v0, a0, 320; slti v1, a1, 241
    std::string sector = sector_head(0, 8) + std::string((const char*)clipping, 4);
    sector.resize(SECTOR_BYTES);
    cdrom_init(folder.write("disc.bin", sector + sector).c_str());

    for (u32 i = 0; i < 4; i++) psx_write32(PLACE + 4 * i, clipping[i]);
    set_widescreen_auto_detect(1, 0);
    widescreen_set_margin_override(53);
    bare_cpu.gpr[4] = (u32)-10;
    EXPECT_EQ(site_branch(&bare_cpu, PLACE, BRANCH, 1), 0);
    seek_to(0);
    command(0x06); // ReadN
    while (wait() != 1) acknowledge();
    start_sector_dma(PLACE, 512);
    while (dma_busy()) psx_advance_cycles(100);
    ASSERT_EQ(psx_read32(PLACE), (u32)BRANCH);
    EXPECT_EQ(site_branch(&bare_cpu, PLACE, BRANCH, 1), 1);
}

TEST_F(DetectedSites, are_judged_anew_when_the_game_unpacks_other_code) {
    enum : u32 { BRANCH = 0x04800003, NOP = 0, JR_RA = 0x03E00008 };
    const u32 clipping[] = {BRANCH, 0x28820140, 0x28A300F1, NOP, JR_RA, NOP};
    set_widescreen_auto_detect(1, 0);
    widescreen_set_margin_override(53);
    for (const bool captured : {false, true}) { // then stores into it are reported no longer
        const u32 place = captured ? 0x80101000 : 0x80100000, page = place >> 12 & 0x1FF;
        for (u32 i = 0; i < std::size(clipping); i++) psx_write32(place + 4 * i, clipping[i]);
        bare_machine_call(place, (u32)-10);
        bare_cpu.gpr[4] = (u32)-10;
        EXPECT_EQ(site_branch(&bare_cpu, place, BRANCH, 1), 0);
        if (captured) forget_executed_pages(page, page);
        for (u32 i = 0; i < 4; i++) psx_write32(place + 4 * i, i ? (u32)NOP : (u32)BRANCH);
        EXPECT_EQ(site_branch(&bare_cpu, place, BRANCH, 1), 1) << captured;
    }
}

// Places in game code that the interpreter recognises or is told of, for a wider picture.
#include "bus/memory_bus.h"
#include "processor/anchor_scan.h"
#include "processor/interpreter.h"
#include "processor/recompiled/generated_module.h"
#include "support/bare_machine.h"
#include "widescreen/draw_distance.h"

#include <gtest/gtest.h>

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
    static const GameModule module{nullptr, 0, nullptr, 0, nullptr, 0, 0x10000, 0x10000, 0x20000, 0, 0};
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

// Every kind of site in guest code, compiled and interpreted: both answer alike, and as the game's own code
// does while the picture isn't wider.
#include "config/game_config.h"
#include "frontend/start/widescreen_setup.h"
#include "game/sample_code.h"
#include "geometry/gte.h"
#include "geometry/perspective.h"
#include "gpu/gpu.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"
#include "support/bare_machine.h"
#include "widescreen/sites.h"

#include <gtest/gtest.h>

#include <random>

using namespace sample_code;

struct WidescreenSites : testing::Test {
    WidescreenSites() {
        load();
        gpu_init();
        gpu_write_gp1(0x08000001); // 320 columns
        widescreen_mode = 2;
    }
    // With a display of 4:3 nothing is wider.
    void widen(bool wider) {
        display_aspect_num = wider ? 16 : 4, display_aspect_den = wider ? 9 : 3;
        hand_over_widescreen(game);
        widescreen_set_force_3d(1);
    }
    const GameConfig game = load_game_config(SAMPLE_FOLDER "/game.toml");
    std::mt19937 random{33};

    // Mostly near the edges of the screen, sometimes anything.
    u32 argument() {
        static const i32 edges[] = {0, 0, 100, 300, 320, -53, 373, 1023};
        const u32 any = (u32)random();
        return any % 8 == 0 ? (u32)random() : (u32)(edges[any / 8 % 8] + (i32)(any / 64 % 120) - 60);
    }
};

TEST_F(WidescreenSites, compiled_and_interpreted_code_are_widened_alike) {
    for (const std::string kind : {"bias",
                                   "bias_lower",
                                   "slti",
                                   "slti_lower",
                                   "range",
                                   "vxrange",
                                   "depth",
                                   "depth_unsigned",
                                   "negsub",
                                   "keep",
                                   "keep_unsigned",
                                   "angle",
                                   "edge",
                                   "edge_unsigned",
                                   "edge_high",
                                   "screen_x",
                                   "screen_x_unsigned",
                                   "a1",
                                   "count",
                                   "startx",
                                   "plane_nx",
                                   "xclip_load",
                                   "clip_edge",
                                   "clip_edge_half",
                                   "bltz",
                                   "bgez",
                                   "screen_x_left",
                                   "branch_keep",
                                   "branch_keep_positive",
                                   "masked_reject",
                                   "store",
                                   "nclip_keep",
                                   "aspect_cone"}) {
        SCOPED_TRACE(kind);
        const u32 entry = function("f_" + kind);
        int changed = 0;
        for (u32 i = 0; i < 400 && !HasFailure(); i++) {
            u32 a0 = argument(), a1 = i % 3 ? argument() : a0;
            if (kind == "nclip_keep") a0 = i << 16 | (i % 2 ? 1023 : a0 & 1023), a1 &= 0x3FF03FF;
            hand_over_widescreen({}); // no site is known
            const u32 plain = interpret(entry, a0, a1);
            widen(false);
            EXPECT_EQ(call(entry, a0, a1), plain) << std::hex << a0 << " " << a1;
            EXPECT_EQ(interpret(entry, a0, a1), plain) << std::hex << a0 << " " << a1;
            widen(true);
            const u32 wide = call(entry, a0, a1);
            EXPECT_EQ(interpret(entry, a0, a1), wide) << std::hex << a0 << " " << a1;
            changed += wide != plain;
        }
        EXPECT_GT(changed, 0);
    }
}

// The coprocessor can't hold an x beyond 1023, and then takes the wrong side of such a triangle for
// the right one.
TEST_F(WidescreenSites, the_winding_of_a_triangle_beyond_the_edge_is_known_exactly) {
    widen(true);
    const u32 points[3][2] = {{0, 0}, {3000, 100}, {1000, 40}};
    const auto winding = [&](auto run) {
        bare_cpu.gte_ctrl[0] = bare_cpu.gte_ctrl[2] = bare_cpu.gte_ctrl[4] = 4096;
        bare_cpu.gte_ctrl[7] = bare_cpu.gte_ctrl[26] = 500; // as far away as the picture
        for (u32 i = 0; i < 3; i++) psx_gte_write_data(&bare_cpu, 2 * i, points[i][1] << 16 | points[i][0]);
        return (i32)run(function("f_nclip_exact"), 0, 0);
    };
    EXPECT_EQ(winding(call), 1);
    EXPECT_EQ(winding(interpret), 1);
    widen(false);
    EXPECT_LT(winding(call), 0);
}

TEST_F(WidescreenSites, a_sprites_function_tells_where_it_stands) {
    enum { PACKET = 0x80123458 };
    for (auto run : {call, interpret}) {
        widen(true);
        widescreen_sprite_anchor_addr = game.sprite_anchor_addr;
        EXPECT_EQ(run(function("f_sprite"), PACKET, 0), (u32)PACKET);
        SpriteTag& tag = sprite_tags[(PACKET & 0x7FFFFC) / 4 % SPRITE_TAGS];
        EXPECT_EQ(tag.address, PACKET & 0x1FFFFCu);
        EXPECT_EQ(tag.anchor, 77);
        tag = {};
    }
}

TEST_F(WidescreenSites, the_dome_is_projected_as_wide_as_the_picture) {
    widen(true);
    widescreen_mode = 1;
    gte_aspect_set(16, 9);
    for (auto run : {call, interpret}) {
        bare_cpu.gte_ctrl[0] = bare_cpu.gte_ctrl[2] = bare_cpu.gte_ctrl[4] = 4096;
        bare_cpu.gte_ctrl[7] = bare_cpu.gte_ctrl[26] = 500;
        psx_gte_write_data(&bare_cpu, 0, 400);
        EXPECT_EQ(run(function("f_dome"), 0, 0), 300u << 16 | 400);
    }
}

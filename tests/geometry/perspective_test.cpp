// What bends the projection: display aspect, depth, hooks; and what it leaves for exact drawing, against a
// projection in double precision.
#include "base/host_services.h"
#include "geometry/gte.h"
#include "geometry/perspective.h"
#include "geometry/precision_geometry.h"
#include "processor/pipeline_timing.h"
#include "processor/power_on.h"
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

static i32 is_2d_screen, geometry_widened;

enum : u32 { RTPS = 0x0180001, RTPT = 0x0280030, NCLIP = 0x1400006 };

static i32 sx(u32 word) { return (i16)word; }

struct Perspective : testing::Test {
    CpuContext ctx;

    // A camera straight ahead: 320 x 240 with its middle at the middle, distance 300.
    Perspective() {
        cpu_context_init(&ctx);
        gte_screen_is_2d = [] { return is_2d_screen; };
        gte_picture_is_widened = [] { return geometry_widened; };
        ctx.gte_ctrl[0] = ctx.gte_ctrl[2] = ctx.gte_ctrl[4] = 4096;
        ctx.gte_ctrl[24] = 160 << 16;
        ctx.gte_ctrl[25] = 120 << 16;
        ctx.gte_ctrl[26] = 300;
    }
    void set_vertex(u32 n, i32 x, i32 y, i32 z) {
        ctx.gte_data[2 * n] = (u32)y << 16 | (u16)x;
        ctx.gte_data[2 * n + 1] = (u32)z;
    }
    u32 project(i32 x, i32 y, i32 z) {
        set_vertex(0, x, y, z);
        psx_gte_command(&ctx, RTPS);
        return ctx.gte_data[14];
    }
};

TEST_F(Perspective, TheDisplaysAspectNarrowsScenesButNotPictures) {
    EXPECT_EQ(sx(project(400, 0, 1200)), 260);
    gte_aspect_set(16, 9);
    EXPECT_EQ(gte_aspect_num, 4u);
    EXPECT_EQ(gte_aspect_den, 3u);
    EXPECT_EQ(sx(project(400, 0, 1200)), 235);
    EXPECT_EQ(sx(project(-400, 0, 1200)), 85);
    is_2d_screen = 1;
    EXPECT_EQ(sx(project(400, 0, 1200)), 260);
    is_2d_screen = 0;
    const u32 excluded = 0xFFFFFFF8;
    gte_rtp_exclusions_set(&excluded, 1);
    EXPECT_EQ(sx(project(400, 0, 1200)), 260);
    gte_rtp_exclusions_set(&excluded, 0);
    EXPECT_EQ(sx(project(400, 0, 1200)), 235);
    gte_aspect_set(4, 3);
    EXPECT_EQ(sx(project(400, 0, 1200)), 260);
}

TEST_F(Perspective, DistantVerticesCanBeSpread) {
    gte_depth_aspect_set(1, 16, 9);
    gte_far_tracker_set(1, 1000);
    EXPECT_EQ(sx(project(200, 0, 600)), 260);
    EXPECT_EQ(sx(project(400, 0, 1200)), 293); // 160 + 100 * 4 / 3
    i32 nearest, farthest, key, count, depth;
    u32 considered, scaled;
    gte_depth_aspect_stats(&nearest, &farthest, &considered, &scaled);
    EXPECT_EQ((std::array{nearest, farthest, (i32)considered, (i32)scaled}), (std::array{600, 1200, 2, 1}));
    gte_depth_aspect_stats(&nearest, nullptr, &considered, nullptr);
    EXPECT_EQ(nearest, 0);
    EXPECT_EQ(considered, 0u);
    EXPECT_EQ(gte_far_tracker_read(&key, &count, &depth, 1), 1);
    EXPECT_EQ((std::array{key, count, depth}), (std::array{0, 1, 1200}));
    gte_depth_aspect_set(1, 4, 3); // nothing to spread
    EXPECT_EQ(sx(project(400, 0, 1200)), 260);
}

TEST_F(Perspective, AHookMovesTheCameraForOneCommand) {
    gte_projection_hook = [](CpuContext* c, u32 command) {
        EXPECT_TRUE(command == RTPS || command == RTPT);
        c->gte_ctrl[5] = 400;
        return 1;
    };
    EXPECT_EQ(sx(project(0, 0, 1200)), 260);
    EXPECT_EQ(ctx.gte_ctrl[5], 0u);
    psx_gte_command(&ctx, NCLIP); // not asked
    projection_hooks_reset();
    EXPECT_EQ(sx(project(0, 0, 1200)), 160);
}

// Random cameras and vertices. The hardware's arithmetic loses a little, projecting anew next to nothing.
TEST_F(Perspective, PrecisePositionsAreThoseOfDoublePrecision) {
    pgxp_set_enabled(1);
    std::mt19937 random(11);
    const auto pick = [&](i32 low, i32 high) { return low + (i32)(random() % (u32)(high - low + 1)); };
    double worst[2] = {};
    for (int i = 0; i < 40000; i++) {
        const bool refined = i & 1;
        pgxp_refine_projection = refined;
        i & 2 ? gte_aspect_set(16, 9) : gte_aspect_set(4, 3);
        const double turn = pick(0, 4095) * M_PI / 2048;
        const i32 c = (i32)std::lround(4096 * std::cos(turn)), s = (i32)std::lround(4096 * std::sin(turn));
        ctx.gte_ctrl[0] = (u16)c; // around the vertical
        ctx.gte_ctrl[1] = (u16)s;
        ctx.gte_ctrl[3] = (u16)-s;
        ctx.gte_ctrl[4] = (u32)c;
        const i32 z = pick(2000, 20000), v[3] = {pick(-900, 900), pick(-900, 900), pick(-900, 900)};
        ctx.gte_ctrl[7] = (u32)z;
        const u32 word = project(v[0], v[1], v[2]);

        const double depth = z + (-s * v[0] + c * v[2]) / 4096.0, factor = i & 2 ? 0.75 : 1;
        const double x = 160 + 300 * factor * (c * v[0] + s * v[2]) / 4096.0 / depth,
                     y = 120 + 300 * v[1] / depth;
        i32 px, py;
        ASSERT_TRUE(pgxp_screen_record(2, word, 1, &px, &py));
        const double off = std::max(std::abs(px / 65536.0 - x), std::abs(py / 65536.0 - y));
        worst[refined] = std::max(worst[refined], refined ? off : off * depth / 300);
    }
    EXPECT_LT(worst[0], 2);      // x and z in whole units of camera space
    EXPECT_LT(worst[1], 0.0001); // pixels
}

// A sliver whose corners fall into a row of pixels: the console sees no area, or the wrong side.
TEST_F(Perspective, CullingByPreciseWinding) {
    const PgxpSettings settings = {1, 0, 0, 0.5f, 1, 0, 0};
    for (const int culling : {0, 1}) {
        pgxp_feature_request(1, 0, culling);
        pgxp_apply_env_overrides(&settings, nullptr);
        set_vertex(0, 0, 1, 1200); // y is 120.25, 120.5, 120
        set_vertex(1, 400, 2, 1200);
        set_vertex(2, 800, 0, 1200);
        psx_gte_command(&ctx, RTPT);
        psx_gte_command(&ctx, NCLIP);
        EXPECT_EQ((i32)ctx.gte_data[24], culling ? -75 : 0);
    }
}

TEST_F(Perspective, WindingOfTrianglesBeyondTheEdge) {
    pgxp_set_enabled(1);
    i32 sign;
    for (geometry_widened = 0; geometry_widened < 2; geometry_widened++) {
        set_vertex(0, 0, 0, 600);
        set_vertex(1, 2000, 0, 600); // x is 1160: the word holds 1023
        set_vertex(2, 0, 100, 600);
        psx_gte_command(&ctx, RTPT);
        psx_gte_command(&ctx, NCLIP);
        const i32 mac0 = (i32)ctx.gte_data[24];
        EXPECT_EQ(gte_nclip_last_precise(mac0, &sign), geometry_widened);
        EXPECT_EQ(gte_nclip_last_precise(mac0 + 1, &sign), 0);
        if (!geometry_widened) continue;
        EXPECT_EQ(sign, 1);
        psx_gte_command(&ctx, NCLIP);
        EXPECT_EQ(gte_nclip_previous_precise(mac0, &sign), 1);
    }
}

// What the game gets at its sites: with a margin the values of a wider picture, without one its own.
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "gpu/gpu.h"
#include "gpu/widescreen.h"
#include "support/bare_machine.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/draw_distance.h"
#include "widescreen/site_values.h"
#include "widescreen/sites.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

struct SiteValues : testing::Test {
    SiteValues() {
        bare_machine_power_on();
        gpu_init();
        gpu_write_gp1(0x08000001); // 320 columns
        widescreen_set_force_3d(1);
        widescreen_set_margin_override(-1);
        set_aspect(2, 16, 9);
    }
    static void set_aspect(i32 mode, i32 num, i32 den) {
        widescreen_mode = mode;
        display_aspect_num = num, display_aspect_den = den;
        widescreen_ratio_num = mode == 1 ? 3 * num : 1, widescreen_ratio_den = mode == 1 ? 4 * den : 1;
    }
};

TEST_F(SiteValues, are_the_games_own_without_a_margin) {
    const struct {
        const char* what;
        void (*set_up)();
    } pictures[] = {{"widescreen is off", [] { set_aspect(0, 4, 3); }},
                    {"a display of 4:3", [] { set_aspect(2, 4, 3); }},
                    {"a 2D screen", [] { set_aspect(1, 16, 9), widescreen_set_force_3d(0); }},
                    {"the margin is set to none", [] { widescreen_set_margin_override(0); }}};
    std::mt19937 random(1);
    for (const auto& picture : pictures) {
        SCOPED_TRACE(picture.what);
        picture.set_up();
        for (int i = 0; i < 1000; i++) {
            const i32 x = (i32)random(), b = (i16)random(), c = (i32)random();
            EXPECT_EQ(psx_ws_negsub_margin(), 0);
            EXPECT_EQ(psx_ws_bias(), 0);
            EXPECT_EQ(psx_ws_bgez(x), x >= 0);
            EXPECT_EQ(psx_ws_bltz(x), x < 0);
            EXPECT_EQ(psx_ws_bltz_hi(x), x < 0);
            EXPECT_EQ(psx_ws_slti(x, b), x < b);
            EXPECT_EQ(psx_ws_slti_lower(x, b), x < b);
            EXPECT_EQ(psx_ws_range(x, b), (u32)x < (u32)b);
            EXPECT_EQ(psx_ws_vxrange(x, b), (u32)x < (u32)b);
            EXPECT_EQ(psx_ws_clip_edge_value(i % 2 ? 0 : 320, 320), i % 2 ? 0 : 320);
            EXPECT_EQ(psx_ws_widen_signed(x), x);
            EXPECT_EQ(psx_ws_widen_signed_hi(x), (i32)((u32)x << 16));
            for (auto value : {psx_ws_scale_x, psx_ws_depth_bound, psx_ws_plane_nx_scale, psx_ws_xclip_load,
                               psx_ws_side_bound, psx_ws_widen_angle, psx_ws_exact_winding})
                EXPECT_EQ(value(x), x);
            EXPECT_EQ(psx_ws_anchor_shift(x, i % 2, c), x);
            EXPECT_EQ(psx_ws_select_condition(x, c), x);
            EXPECT_EQ(psx_ws_mask_condition(x, c), x != 0);
            EXPECT_EQ(psx_ws_aspect_cone(0x80010000, i % 2, (u32)x, x, b, c), i % 2);
        }
        SetUp();
    }
}

TEST_F(SiteValues, reach_as_far_as_the_wider_picture) {
    for (const i32 mode : {1, 2}) {
        set_aspect(mode, 16, 9);
        EXPECT_EQ(psx_ws_negsub_margin(), 53);
    }
    set_aspect(2, 21, 9);
    EXPECT_EQ(psx_ws_negsub_margin(), 120);
    set_aspect(2, 16, 9);
    EXPECT_EQ(widescreen_set_margin_extra(300), 300);
    EXPECT_EQ(widescreen_set_bias_extra(-1), 0);
    EXPECT_EQ(psx_ws_negsub_margin(), 53 + 256);
    widescreen_set_margin_extra(0);

    const struct {
        const char* what;
        i32 value, expected;
    } table[] = {
        {"the left edge", psx_ws_bltz(-53), 0},
        {"beyond it", psx_ws_bltz(-54), 1},
        {"the left edge", psx_ws_bgez(-53), 1},
        {"beyond it", psx_ws_bgez(-54), 0},
        {"the last column", psx_ws_slti(372, 320), 1},
        {"beyond it", psx_ws_slti(373, 320), 0},
        {"the first column", psx_ws_slti_lower(-53, 0), 0},
        {"beyond it", psx_ws_slti_lower(-54, 0), 1},
        {"inside", psx_ws_range(-53, 320), 1},
        {"outside", psx_ws_range(-54, 320), 0},
        {"inside", psx_ws_vxrange(372, 320), 1},
        {"outside", psx_ws_vxrange(373, 320), 0},
        {"a width", psx_ws_scale_x(320), 426},
        {"a half width", psx_ws_widen_signed(-10), -63},
        {"a half width", psx_ws_widen_signed_hi(10), 63 << 16},
        {"a depth", psx_ws_depth_bound(-300), -400},
        {"a normal", psx_ws_plane_nx_scale(-2000), -1500},
        {"the slope of a side", psx_ws_side_bound(2130), 1600},
        {"no angle", psx_ws_widen_angle(0), 0},
        {"45 degrees", psx_ws_widen_angle(512), 604},
        {"a right angle", psx_ws_widen_angle(1024), 1023},
        {"the middle", psx_ws_rescale_x(160), 160},
        {"the right edge", psx_ws_rescale_x(320), 373},
    };
    for (const auto& row : table) EXPECT_EQ(row.value, row.expected) << row.what << ", " << &row - table;
    EXPECT_EQ(widen_angle_stats.largest_returned, 1023u);
}

TEST_F(SiteValues, user_interface_elements_take_their_share_of_the_margin) {
    set_widescreen_auto_detect(0, 1);
    EXPECT_EQ(psx_ws_anchor_shift(20, 0, 320), 20);
    set_widescreen_anchor_shift_mode(1);
    EXPECT_EQ(psx_ws_anchor_shift(20, 0, 320), 0); // 53 to the left would be outside
    EXPECT_EQ(psx_ws_anchor_shift(300, 1, 320), 353);
    EXPECT_EQ(psx_ws_anchor_shift(300, 1, -161), 327);
    set_widescreen_auto_detect(0, 0);
    EXPECT_EQ(psx_ws_anchor_shift(300, 1, 320), 300);
}

// The first 256 in the order of the description; the rest stays the game's own.
TEST_F(SiteValues, lists_have_room_for_256_sites) {
    std::vector<u32> addresses;
    std::vector<DrawDistanceClampSite> clamps;
    for (u32 i = 0; i < 300; i++) {
        addresses.push_back(0x80020000 - 4 * i);
        clamps.push_back({0xA0020000 - 4 * i, i, 4, 10});
    }
    testing::internal::CaptureStderr();
    set_widescreen_branch_sites(addresses, {}, {});
    EXPECT_EQ(set_draw_distance_clamp_sites(clamps), 256);
    EXPECT_EQ(
        testing::internal::GetCapturedStderr(),
        "[widescreen] bltz_sites: 300 sites exceed the interpreter cap of 256; sites past the cap stay vanilla in interpreted code\n"
        "vantrel: [[draw_distance.clamp]] lists 300 sites; keeping the first 256\n");
    EXPECT_TRUE(widescreen_find_bltz_site(addresses[255] & 0x1FFFFFFF));
    EXPECT_FALSE(widescreen_find_bltz_site(addresses[256]));
    EXPECT_FALSE(find_draw_distance_clamp_site(addresses[3], 3)) << "off until it is switched on";
    EXPECT_TRUE(set_draw_distance_clamp_enabled(1));
    EXPECT_TRUE(find_draw_distance_clamp_site(addresses[3], 3));
    EXPECT_FALSE(find_draw_distance_clamp_site(addresses[3], 4)) << "other code stands there";
    EXPECT_FALSE(find_draw_distance_clamp_site(addresses[256], 256));
    set_draw_distance_clamp_sites({});
    EXPECT_FALSE(set_draw_distance_clamp_enabled(1));
}

// The camera looks along x; a thing 1000 away may stand 1000 aside at 45 degrees.
TEST_F(SiteValues, the_cone_of_the_camera_opens_with_the_picture) {
    enum : u32 { SITE = 0x80010000, FORWARD = 0x80100000, QUEUE = 0x80100010, OBJECT = 0x80100020 };
    psx_write16(FORWARD, 4096);
    psx_write8(OBJECT, 2);
    AspectConeDecl cone{};
    cone.forward_addr = FORWARD;
    cone.hysteresis_pixels = 16;
    cone.queue_reserve = 2;
    cone.queue_count_addrs[0] = QUEUE, cone.queue_capacities[0] = 10, cone.queue_type_masks[0] = 1 << 2;
    const AspectConeSiteDecl site = {SITE, 0x28420000, 724, 4, 5, 7, 6, true}; // cosine of 45 degrees
    set_widescreen_aspect_cone_sites({&site, 1}, cone);
    const struct {
        const char* what;
        i32 aside, reject;
        u32 queue, object;
        i32 rejected;
    } steps[] = {
        {"the game sees it", 900, 0, 0, OBJECT, 0},
        {"just outside, but it was there", 1480, 1, 0, OBJECT, 0}, // 1431 with 69 pixels, 1531 with 85
        {"too far aside", 1540, 1, 0, OBJECT, 1},
        {"just outside, and it wasn't there", 1480, 1, 0, OBJECT, 1},
        {"in the wider picture", 1300, 1, 9, OBJECT, 0},
        {"soon in it", 1400, 1, 7, OBJECT, 0},
        {"soon, but the game has no room for more", 1400, 1, 8, OBJECT, 1},
        {"soon, but nothing is known of it", 1400, 1, 0, 0, 1},
    };
    widescreen_set_margin_extra(16);
    for (const auto& step : steps) {
        psx_write16(QUEUE, step.queue);
        EXPECT_EQ(psx_ws_aspect_cone(SITE, step.reject, step.object, 1000, step.aside, 0), step.rejected)
            << step.what;
    }
    AspectConeCounters counters;
    ASSERT_TRUE(widescreen_aspect_cone_site_stats(SITE & 0x1FFFFFFF, &counters));
    EXPECT_EQ(counters.calls, std::size(steps));
    EXPECT_EQ(aspect_cone_stats.queue_peaks[0], 9u);
    widescreen_set_margin_extra(0);
}

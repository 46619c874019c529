// Does the game show a scene that can be drawn wider, or a picture that keeps its shape?
#include "base/host_services.h"
#include "board/clock.h"
#include "bus/memory_bus.h"
#include "geometry/scene_activity.h"
#include "gpu/gpu.h"
#include "gpu/shown_scene.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"
#include "movie/mdec.h"
#include "support/bare_machine.h"
#include "widescreen/status.h"

#include <gtest/gtest.h>

enum { STATE = 0x80100000, IN_RACE = 3 };

static void pass(u32 frames) { frame_number += frames; }

// A picture with four triangles far beyond the left edge.
static void draw_far() {
    for (int i = 0; i < 4; i++)
        for (const u32 word : {0x20FFFFFFu, 0x0000FF00u, 0x00100020u, 0x00200010u}) gpu_write_gp0(word);
}
static void draw_far_twice(u32 frames_a_picture) {
    draw_far();
    pass(frames_a_picture);
    draw_far();
    pass(1);
}
static void tag() { gpu_tag_sprite(0x80123400, 100); }
static void set_state(u32 value) {
    static const u32 values[] = {IN_RACE, 7};
    widescreen_set_gameplay_state(STATE, values, 2);
    psx_write32(STATE, value);
}

struct Rule {
    const char* what;
    i32 mode;
    void (*happens)();
    int flat;
};

static const Rule rules[] = {
    {"without widescreen nobody asks", 0, [] {}, 0},
    {"nothing tells of a scene", 1, [] {}, 1},
    {"nothing tells of a scene", 2, [] {}, 1},
    {"sprites stand in a scene, but it doesn't reach beyond the screen", 2, tag, 1},
    {"a scene reaches beyond the screen in two pictures", 2, [] { draw_far_twice(1), tag(); }, 0},
    {"of a game that draws every fourth frame", 1, [] { draw_far_twice(4), tag(); }, 0},
    {"in one picture alone", 2, [] { draw_far(), pass(1), tag(); }, 1},
    {"without sprites", 2, [] { draw_far_twice(1); }, 1},
    {"the game says that it is in a race", 2, [] { set_state(IN_RACE), draw_far_twice(2); }, 0},
    {"the game says that it isn't", 2, [] { set_state(4), draw_far_twice(2), tag(); }, 1},
    {"and knows better than the description", 2, [] { set_state(4), widescreen_set_force_3d(1); }, 1},
    {"the description says always", 1, [] { widescreen_set_force_3d(1); }, 0},
    {"vertices are projected", 2, [] { widescreen_set_activity_detect(1), widescreen_note_3d_activity(3); },
     0},
    {"two of them are none", 2, [] { widescreen_set_activity_detect(1), widescreen_note_3d_activity(2); }, 1},
    {"vertices were projected", 2,
     [] { widescreen_set_activity_detect(1), widescreen_note_3d_activity(9), pass(45); }, 0},
    {"long ago", 2, [] { widescreen_set_activity_detect(1), widescreen_note_3d_activity(9), pass(46); }, 1},
    {"a picture in 24 bits", 2, [] { widescreen_set_force_3d(1), gpu_write_gp1(0x08000011); }, 1},
    {"a movie", 1, [] { widescreen_set_force_3d(1), mdec_last_decode_cycle = cycle_counter - 10329984; }, 1},
    {"a movie that has ended", 1,
     [] { widescreen_set_force_3d(1), mdec_last_decode_cycle = cycle_counter - 10329985; }, 0},
    {"a mod sees a scene", 2, [] { widescreen_set_3d_callback([] { return 1; }); }, 0},
    {"a mod that is asked in mode 2 alone", 1, [] { widescreen_set_3d_callback([] { return 1; }); }, 1},
    {"a mod sees none", 2,
     [] { widescreen_set_force_3d(1), widescreen_set_force_2d_callback([] { return 1; }); }, 1},
};

struct Scene : testing::Test {
    Scene() { begin(2); }
    static void begin(i32 mode) {
        bare_machine_power_on();
        frame_number = 10000;
        cycle_counter = 1000000000;
        mdec_last_decode_cycle = MDEC_NEVER;
        gpu_init();
        gpu_write_gp1(0x08000001);
        widescreen_mode = mode;
        widescreen_sprite_anchor_addr = 0;
        widescreen_set_force_3d(0);
        widescreen_set_activity_detect(0);
        widescreen_set_gameplay_state(0, nullptr, 0);
        widescreen_set_3d_callback(nullptr);
        widescreen_set_force_2d_callback(nullptr);
        widescreen_set_screen_latch_callback(nullptr);
    }
};

TEST_F(Scene, is_told_by_one_of_these_rules) {
    for (const Rule& rule : rules) {
        begin(rule.mode);
        rule.happens();
        EXPECT_EQ(widescreen_is_2d_screen(), rule.flat) << rule.what << ", mode " << rule.mode;
    }
}

TEST_F(Scene, outlasts_pictures_that_show_little_of_it) {
    draw_far_twice(2);
    const auto flat_after = [](u32 frames) {
        pass(frames);
        tag();
        return widescreen_is_2d_screen();
    };
    EXPECT_EQ(flat_after(0), 0);
    EXPECT_EQ(flat_after(5), 0); // 6 frames since the last one
    EXPECT_EQ(flat_after(6), 0); // 6 frames since this was sure
    EXPECT_EQ(flat_after(1), 1);
    draw_far_twice(2);
    widescreen_note_3d_activity(BUSY_SCENE);
    EXPECT_EQ(flat_after(0), 0);
    widescreen_note_3d_activity(BUSY_SCENE);
    frame_number -= 100; // a state from before is loaded
    widescreen_forget_scene();
    EXPECT_EQ(flat_after(0), 1);
}

// What traces and reports say of it.
TEST_F(Scene, has_a_status) {
    begin(1);
    widescreen_ratio_num = 4, widescreen_ratio_den = 3;
    widescreen_set_force_3d(1);
    widescreen_note_3d_activity(7);
    draw_far();
    pass(1);
    const auto status = [] {
        WidescreenStatus s;
        widescreen_query_status(&s);
        return s;
    };
    for (const bool more : {false, true}) {
        if (more) widescreen_note_3d_activity(100), draw_far(), draw_far();
        EXPECT_EQ(status().previous_activity, 7);
        EXPECT_EQ(status().previous_offscreen_count, 4);
    }
    EXPECT_TRUE(status().scene_3d && status().squashes);
    EXPECT_EQ(status().margin, 53);
    EXPECT_EQ(status().margin_left, 0) << "the picture itself is as wide as ever";
    widescreen_ratio_num = widescreen_ratio_den = 1;
    widescreen_mode = 2, display_aspect_num = 16, display_aspect_den = 9;
    EXPECT_EQ(status().extra_width, 106);
    EXPECT_EQ(status().margin_left, 53);
    display_aspect_num = 4, display_aspect_den = 3;
    pass(2);
    EXPECT_EQ(status().previous_activity, 0);
    EXPECT_EQ(status().previous_offscreen_count, 0);
}

// The menu's picture stays until then: nothing stands beside a scene's first ones.
TEST_F(Scene, is_shown_when_both_of_its_pictures_have_margins) {
    set_state(0);
    widescreen_follow_scene();
    EXPECT_EQ(widescreen_awaits_margins(), 0);
    set_state(IN_RACE), draw_far_twice(2);
    for (const u32 display_start : {0x05000140u, 0x05000000u}) {
        widescreen_follow_scene();
        EXPECT_EQ(widescreen_awaits_margins(), 1);
        gpu_write_gp1(display_start);
    }
    EXPECT_EQ(widescreen_awaits_margins(), 0);
}

// And is shown when both of the game's pictures have their margins again.
TEST_F(Scene, goes_on_at_once_in_a_loaded_state) {
    set_state(IN_RACE);
    widescreen_state_loaded();
    EXPECT_EQ(widescreen_is_2d_screen(), 0);
    for (const u32 display_start : {0x05000140u, 0x05000000u}) {
        EXPECT_EQ(widescreen_awaits_margins(), 1);
        gpu_write_gp1(display_start);
    }
    EXPECT_EQ(widescreen_awaits_margins(), 0);
    widescreen_state_loaded();
    pass(9);
    EXPECT_EQ(widescreen_awaits_margins(), 0) << "of a game that draws nothing";
    set_state(0);
    widescreen_state_loaded();
    EXPECT_EQ(widescreen_is_2d_screen(), 1);
    EXPECT_EQ(widescreen_awaits_margins(), 0);
}

// The game says at once that it has left the race, whose last pictures are still to be shown.
TEST_F(Scene, keeps_its_last_picture_wide_until_the_game_shows_another) {
    display_aspect_num = 16, display_aspect_den = 9;
    const auto draw_at = [](u32 row) {
        gpu_write_gp0(0xE3000000 | row << 10);
        gpu_write_gp0(0xE4000000 | (row + 239) << 10 | 319);
        draw_far();
    };
    const auto show = [](u32 row) { gpu_write_gp1(0x05000000 | row << 10); };
    const auto race = [&] {
        begin(2);
        gpu_write_gp1(0x06C60260);
        gpu_write_gp1(0x07040010);
        set_state(IN_RACE);
        for (const u32 row : {0, 240, 0, 240}) {
            show(240 - row);
            draw_at(row);
            pass(2);
        }
        EXPECT_FALSE(display_shows_2d());
        psx_write32(STATE, 0);
        pass(1);
        EXPECT_TRUE(widescreen_is_2d_screen());
    };
    race();
    EXPECT_FALSE(display_shows_2d());
    EXPECT_EQ(displayed_extra_width(), 106);
    show(240); // the race's very last picture, while a menu is drawn
    draw_at(0);
    pass(1);
    EXPECT_FALSE(display_shows_2d());
    show(0);
    EXPECT_TRUE(display_shows_2d());
    EXPECT_EQ(displayed_extra_width(), 0);

    race();
    pass(42); // since it was drawn: 45
    EXPECT_FALSE(display_shows_2d());
    pass(1);
    EXPECT_TRUE(display_shows_2d());

    race();
    gpu_write_gp0(0x02000000); // black over a part of it
    gpu_write_gp0(10 << 16);
    gpu_write_gp0(16 << 16 | 16);
    EXPECT_TRUE(display_shows_2d());
}

// The answer counts for a whole frame: half a picture isn't drawn otherwise than the other half.
TEST_F(Scene, does_not_change_within_a_frame) {
    EXPECT_EQ(widescreen_is_2d_screen(), 1);
    draw_far_twice(1);
    tag();
    EXPECT_EQ(widescreen_is_2d_screen(), 0);
    gpu_write_gp1(0x08000011);
    EXPECT_EQ(widescreen_is_2d_screen(), 0);
    pass(1);
    EXPECT_EQ(widescreen_is_2d_screen(), 1);
}

TEST_F(Scene, may_be_kept_by_a_mod_while_the_same_picture_is_displayed) {
    static int wish;
    widescreen_set_screen_latch_callback([] { return wish; });
    const struct {
        int wish;
        u32 display_x;
        int scene, flat;
    } frames[] = {
        {0, 0, 1, 0},   {1, 0, 0, 0}, // held
        {2, 0, 0, 0},                 // as long as this is displayed
        {2, 320, 0, 1}, {2, 320, 1, 0}, {1, 320, 0, 0}, {0, 320, 0, 1},
    };
    for (const auto& frame : frames) {
        pass(1);
        wish = frame.wish;
        gpu_write_gp1(0x05000000 | frame.display_x);
        widescreen_set_force_3d(frame.scene);
        EXPECT_EQ(widescreen_is_2d_screen(), frame.flat) << &frame - frames;
    }
}

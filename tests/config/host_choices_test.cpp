// What mods ask of the host: limits, and when a request takes effect.
#include "config/host_choices.h"

#include "bus/cycle_clock.h"

#include <gtest/gtest.h>

TEST(HostChoices, Limits) {
    host_choices_reset(false);
    EXPECT_FALSE(host_select_cpu_overclock(99));
    EXPECT_FALSE(host_select_cpu_overclock(801));
    EXPECT_TRUE(host_select_cpu_overclock(800));
    EXPECT_EQ(clock_percent, 800u);
    EXPECT_TRUE(host_select_cpu_overclock(100));

    EXPECT_FALSE(host_select_bezel_artwork(nullptr));
    EXPECT_FALSE(host_select_bezel_artwork(""));
    EXPECT_TRUE(host_select_bezel_artwork("frame.png"));

    const struct {
        u32 divisor, budget;
        bool taken;
        i32 kept_budget;
    } speeds[] = {{0, 256, true, 256},
                  {8, 999, true, NOT_CHOSEN},
                  {0, 0, false, 0},
                  {0, 257, false, 0},
                  {1025, 5, false, 0}};
    for (const auto& speed : speeds) {
        EXPECT_EQ(host_select_disc_speed(speed.divisor, speed.budget), speed.taken) << speed.divisor;
        if (speed.taken) {
            EXPECT_EQ(host_choices.disc_speed_request_instant_budget, speed.kept_budget);
        }
    }
    EXPECT_EQ(host_choices.disc_speed_request_divisor, 8) << "a refused request changes nothing";
}

TEST(HostChoices, LoadAcceleration) {
    host_choices_reset(false);
    EXPECT_FALSE(host_select_load_acceleration(1025, 0));
    EXPECT_FALSE(host_select_load_acceleration(4, 61));
    EXPECT_TRUE(host_select_load_acceleration(0, 60));
    EXPECT_FALSE(load_acceleration.active) << "start-up has not applied it yet";
    host_choices_apply_loading();
    EXPECT_TRUE(load_acceleration.active && load_acceleration.audio_sink);
    EXPECT_TRUE(host_select_load_acceleration(1, 6));
    EXPECT_FALSE(load_acceleration.active || load_acceleration.audio_sink);

    host_choices_reset(true); // the game wants silent loads
    host_choices_apply_loading();
    EXPECT_FALSE(load_acceleration.active);
    EXPECT_TRUE(load_acceleration.audio_sink);
}

// settings.toml: which values are taken, clamped, snapped or passed over, one at a time.
#include "config/user_settings.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <functional>

static UserSettings load(const std::string& text) {
    TempFolder folder;
    return load_user_settings(folder.write("settings.toml", text));
}

TEST(UserSettings, ValuesByRule) {
    // What one line stores; empty = passed over, so that the default stands.
    using Number = Setting<i32> UserSettings::*;
    const struct {
        const char* section;
        const char* line;
        Number entry;
        std::optional<i32> stored;
    } cases[] = {
        {"video", "renderer='vulkan'", &UserSettings::renderer, 2},
        {"video", "renderer='Vulkan'", &UserSettings::renderer, {}},
        {"video", "renderer=2", &UserSettings::renderer, {}},
        {"video", "supersampling=33", &UserSettings::supersampling, {}},
        {"video", "supersampling=4294967297", &UserSettings::supersampling, {}},
        {"video", "internal_resolution='4K'", &UserSettings::internal_resolution, 2160},
        {"video", "internal_resolution='1440'", &UserSettings::internal_resolution, 1440},
        {"video", "internal_resolution='display'", &UserSettings::internal_resolution, -1},
        {"video", "internal_resolution='8641'", &UserSettings::internal_resolution, {}},
        {"video", "internal_resolution='1'", &UserSettings::internal_resolution, {}},
        {"video", "internal_resolution=1", &UserSettings::internal_resolution, {}},
        {"video", "sharpen=4294967297", &UserSettings::sharpen, 1},
        {"video", "brightness=10", &UserSettings::brightness, 50},
        {"video", "fullscreen=true", &UserSettings::fullscreen, 1},
        {"video", "fullscreen=2", &UserSettings::fullscreen, 2},
        {"video", "fullscreen=7", &UserSettings::fullscreen, 0},
        {"video", "fullscreen='1'", &UserSettings::fullscreen, {}},
        {"video", "vsync='Adaptive'", &UserSettings::vsync, {}},
        {"video", "vsync='adaptive'", &UserSettings::vsync, -1},
        {"video", "vsync='immediate'", &UserSettings::vsync, 0},
        {"video", "frame_interpolation_fps=60", &UserSettings::frame_interpolation_fps, {}},
        {"video", "frame_interpolation_fps=-1", &UserSettings::frame_interpolation_fps, {}},
        {"video", "frame_interpolation_fps=0", &UserSettings::frame_interpolation_fps, 0},
        {"video", "frame_interpolation_fps=120", &UserSettings::frame_interpolation_fps, 120},
        {"video", "monitor=-1", &UserSettings::monitor, 0},
        {"video", "rewind_depth=75", &UserSettings::rewind_depth, 50},
        {"video", "rewind_depth=125", &UserSettings::rewind_depth, 100},
        {"video", "rewind_depth=176", &UserSettings::rewind_depth, 200},
        {"video", "rewind_interval=10", &UserSettings::rewind_interval, 8},
        {"video", "rewind_interval=6", &UserSettings::rewind_interval, 4},
        {"video", "rewind_interval=-2147483648", &UserSettings::rewind_interval, 1},
        {"gun", "aim_speed=1000", &UserSettings::aim_speed, 300},
        {"audio", "frequency=22050", &UserSettings::frequency, {}},
        {"audio", "frequency=48000", &UserSettings::frequency, 48000},
        {"audio", "latency_ms=1", &UserSettings::latency_ms, 40},
        {"hotkeys", "rewind_pad=-1", &UserSettings::rewind_pad, {}},
        {"hotkeys", "rewind_pad=2098151", &UserSettings::rewind_pad, 2098151},
        {"hotkeys", "rewind_pad=2098152", &UserSettings::rewind_pad, {}},
        {"disc", "selected=0", &UserSettings::disc_selected, 1},
        {"quillet_timing", "extra_late=61", &UserSettings::extra_late, {}},
    };
    const UserSettings defaults;
    for (const auto& [section, line, entry, stored] : cases) {
        const UserSettings settings = load(std::string("[") + section + "]\n" + line + "\n");
        EXPECT_EQ((settings.*entry).set, stored.has_value()) << line;
        EXPECT_EQ((settings.*entry).value, stored.value_or((defaults.*entry).value)) << line;
    }
}

TEST(UserSettings, TextsFlagsAndFractions) {
    const struct {
        const char* text;
        std::function<bool(const UserSettings&)> holds;
    } cases[] = {
        {"[video]\nscanline_strength=1", [](auto& s) { return !s.scanline_strength.set; }},
        {"[video]\nscanline_strength=1.0", [](auto& s) { return s.scanline_strength.value == 1.0; }},
        {"[video]\nscanline_strength=-0.5",
         [](auto& s) { return s.scanline_strength.set && s.scanline_strength.value == 0.0; }},
        {"[video]\nscanline_strength=nan", [](auto& s) { return !s.scanline_strength.set; }},
        {"[video]\nrewind=1", [](auto& s) { return !s.rewind.set; }},
        {"[video]\naspect_ratio='64:18'",
         [](auto& s) { return s.aspect_ratio.set && s.aspect_ratio.value.num == 64; }},
        {"[video]\naspect_ratio='5:4'",
         [](auto& s) { return !s.aspect_ratio.set && s.aspect_ratio.value.den == 3; }},
        {"[netplay]\nplayer_name=''\n[bios]\npath=''",
         [](auto& s) { return !s.player_name.set && !s.bios_path.set; }},
        {"[quillet_timing]\nmode='EASY'", [](auto& s) { return s.quillet_mode.value == "easy"; }},
        {"[quillet_timing]\nmode='strict'", [](auto& s) { return !s.quillet_mode.set; }},
        {"video = 5\n[audio]\nvolume=7", [](auto& s) { return !s.syntax_error && s.volume.value == 7; }},
        {"# nothing\n", [](auto& s) { return !s.syntax_error && !s.renderer.set; }},
        {"[video\n", [](auto& s) { return s.syntax_error && s.read_error.empty(); }},
    };
    for (const auto& [text, holds] : cases) EXPECT_TRUE(holds(load(text))) << text;
}

TEST(UserSettings, Players) {
    const UserSettings settings =
        load("[controller]\ndeadzone=5000\np2_deadzone=100\np1_analog=false\n"
             "p1_mode='analog'\np3_analog=false\np4_mode='DIGITAL'\np5_device=''\n");
    const i32 deadzones[] = {5000, 100, 5000, 5000, 5000}, modes[] = {1, 1, 2, 2, 1};
    const bool mode_set[] = {true, false, true, true, false};
    for (u32 player = 0; player < 5; player++) {
        EXPECT_TRUE(settings.player_deadzone[player].set);
        EXPECT_EQ(settings.player_deadzone[player].value, deadzones[player]);
        EXPECT_EQ(settings.player_mode[player].value, modes[player]);
        EXPECT_EQ(settings.player_mode[player].set, mode_set[player]);
    }
    EXPECT_FALSE(settings.player_device[4].set);
    EXPECT_EQ(settings.player_device[0].value, "keyboard");
}

// Only a document that was read and found broken may be called so: start-up moves such a file away.
TEST(UserSettings, UnreadableIsNotBroken) {
    TempFolder folder;
    const auto missing = load_user_settings(folder.path / "none");
    EXPECT_TRUE(!missing.syntax_error && missing.read_error.empty());
    const auto directory = load_user_settings(folder.path);
    EXPECT_TRUE(!directory.syntax_error && !directory.read_error.empty());
    const auto path = folder.write("settings.toml", "");
    std::filesystem::permissions(folder.path, std::filesystem::perms(0755));
    std::filesystem::permissions(path, std::filesystem::perms::none);
    const uid_t user = geteuid();
    if (user == 0 && seteuid(65534) != 0) FAIL(); // root reads everything
    const auto locked = load_user_settings(path);
    if (user == 0 && seteuid(0) != 0) FAIL();
    EXPECT_TRUE(!locked.syntax_error && !locked.read_error.empty()) << locked.read_error;
}

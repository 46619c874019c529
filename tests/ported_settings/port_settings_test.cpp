#include "other_launchers/ported_settings/port_settings.h"

#include "dash/overlays.h"
#include "launcher_dash/drawn_list.h"
#include "other_launchers/ported_settings/achievements.h"
#include "support/temp_folder.h"
#include "work/game_folders.h"

#include <gtest/gtest.h>

#include <set>

using namespace cvf;
using namespace cvf::hub;
using dash::NavAction;

static const GameInfo port = {
    .id = "port", .title = "Port", .exe_name = "port.exe", .title_id = 0xAB, .variants = {}, .options = {}};

static void UseHub(bool switches) {
    HubInfo hub;
    hub.id = hub.data_dir_name = "port_tests";
    hub.has_video_modes = hub.has_upscalers = hub.has_frame_rate = hub.has_controller = switches;
    hub.catalog = {port};
    SetHub(hub);
}

struct PortSettingsPage : testing::Test {
    MemorySettings store;
    DrawnList list;
    std::string section;

    void Frame(int press = -1) {
        list.Frame(
            store, [&](dash::Rows& rows) { DrawSettingRows(rows, PortSettings(), section, port, store); },
            press);
    }
    void Select(const std::string& label) {
        list.state = {};
        Frame();
        for (int i = 0; i < list.state.count; i++) {
            if (list.selected_label == label) return;
            Frame((int)NavAction::down);
        }
        FAIL() << label;
    }
};

static bool OpensAQuestion(const SettingRow& row) {
    return row.section == "Keyboard and mouse" && row.kind == RowKind::Drawn;
}

TEST_F(PortSettingsPage, EachRowPressedOnceStoresItsSetting) {
    const std::map<std::string, std::set<std::string>> several = {
        {"Resolution",
         {"window_width", "window_height", "video_mode_width", "video_mode_height", "resolution_scale"}},
        {"Window size", {"window_width", "window_height"}},
        {"Vertical sync",
         {"d3d12_allow_variable_refresh_rate_and_tearing", "vulkan_allow_present_mode_immediate"}}};
    for (const bool switches : {true, false}) {
        UseHub(switches);
        size_t pressed = 0;
        for (const SettingRow& row : PortSettings()) {
            store.values.clear();
            if (row.label == "Upscaler mode") store.values["present_effect"] = "fsr";
            if (row.kind == RowKind::Heading || OpensAQuestion(row) || (row.shown && !row.shown(port, store)))
                continue;
            SCOPED_TRACE(row.label);
            section = row.section;
            Select(row.label);
            const auto before = store.values;
            for (const NavAction press : {NavAction::right, NavAction::left, NavAction::a})
                if (store.values == before) Frame((int)press);
            std::set<std::string> changed, expected = {SettingKey(row)};
            for (const auto& [key, value] : store.values)
                if (!before.contains(key) || before.at(key) != value) changed.insert(key);
            if (several.contains(row.label)) expected = several.at(row.label);
            if (row.label == "Upscaler" && switches) expected.insert("port_render_quality");
            EXPECT_EQ(changed, expected);
            pressed++;
        }
        EXPECT_EQ(pressed, switches ? 31u : 13u);
    }
}

TEST_F(PortSettingsPage, UpscalerBringsItsMode) {
    UseHub(true);
    section = "Graphics";
    store.values["port_render_quality"] = "balanced";
    Select("Upscaler");
    Frame((int)NavAction::right);
    EXPECT_EQ(store.values["port_render_quality"], "balanced");
    Frame((int)NavAction::x);
    EXPECT_EQ(store.values["port_render_quality"], "custom");
    Frame((int)NavAction::right);
    EXPECT_EQ(store.values["port_render_quality"], "quality");
}

TEST_F(PortSettingsPage, KeysAreBound) {
    UseHub(true);
    section = "Keyboard and mouse";
    const auto press = [&](ImGuiKey key) {
        ImGui::GetIO().AddKeyEvent(key, true);
        Frame();
        ImGui::GetIO().AddKeyEvent(key, false);
        Frame();
        Frame();
    };
    Select("A button");
    Frame((int)NavAction::a);
    press(ImGuiKey_LeftShift); // has no name here
    EXPECT_TRUE(dash::ModalOpen());
    press(ImGuiKey_KeypadEnter);
    EXPECT_FALSE(dash::ModalOpen());
    EXPECT_EQ(store.values["keybind_a"], "NumpadEnter");
    Select("Reset keys");
    Frame((int)NavAction::a);
    Frame((int)NavAction::right);
    Frame((int)NavAction::a);
    EXPECT_EQ(store.values.size(), 24u);
    EXPECT_EQ(store.values["keybind_a"], "Semicolon,Space");
    const std::pair<ImGuiKey, const char*> names[] = {{ImGuiKey_5, "5"},
                                                      {ImGuiKey_Q, "Q"},
                                                      {ImGuiKey_F12, "F12"},
                                                      {ImGuiKey_F13, ""},
                                                      {ImGuiKey_Keypad5, "Numpad5"},
                                                      {ImGuiKey_Equal, "Plus"},
                                                      {ImGuiKey_Escape, ""},
                                                      {ImGuiKey_MouseLeft, "LMB"}};
    for (const auto& [key, name] : names) EXPECT_EQ(BindingKeyName(key), name);
}

TEST(PortSettings, UpscaleSteps) {
    const struct {
        int height, native, quality, balanced, performance;
    } cases[] = {{0, 1, 1, 1, 1},    {720, 1, 1, 1, 1},  {1080, 2, 1, 1, 1}, {2160, 3, 2, 2, 1},
                 {2880, 4, 3, 2, 2}, {4320, 6, 4, 4, 3}, {8640, 8, 8, 7, 6}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.height);
        EXPECT_EQ(UpscaleSteps("native", each.height), each.native);
        EXPECT_EQ(UpscaleSteps("quality", each.height), each.quality);
        EXPECT_EQ(UpscaleSteps("balanced", each.height), each.balanced);
        EXPECT_EQ(UpscaleSteps("performance", each.height), each.performance);
    }
    EXPECT_EQ(UpscaleSteps("custom", 1080), 0);
}

TEST(PortAchievements, AreReadFromTheGamesFiles) {
    UseHub(true);
    const TempFolder home;
    setenv("XDG_DATA_HOME", home.path.c_str(), 1);
    AchievementList list;
    LoadAchievements(port, list);
    EXPECT_FALSE(list.present);
    const std::string files = GameFilesDir(port) + "/achievements",
                      reached = UserDataDir(port) + "/achievements";
    std::filesystem::create_directories(files);
    std::filesystem::create_directories(reached);
    std::ofstream(files + "/achievements.toml")
        << "version = 1\n"
           "[[achievements]]\r\nid = 1\nlabel = \"One\"\ngamerscore = 10\n"
           "  [[achievements]]  \n  id=2\n  label = \"The \\\"second\\\"\"\n"
           "gamerscore = \"20\"\ngamerscore = 25\nicon_path = \"none.png\"\n"
           "[[achievements]]\nid = x\nlabel = \"\"\ngamerscore = -\n";
    std::ofstream(reached + "/000000AB.toml")
        << "[unlocked.2]\ntime = 1\n [unlocked.2]\n[unlocked.77]\n[unlocked.]\n";
    LoadAchievements(port, list);
    ASSERT_EQ(list.entries.size(), 3u);
    EXPECT_EQ(list.entries[1].name, "The \"second\"");
    EXPECT_TRUE(list.entries[1].unlocked);
    EXPECT_EQ(list.unlocked_count, 1);
    EXPECT_EQ(list.unlocked_points, 25);
    EXPECT_EQ(list.total_points, 35);
    EXPECT_EQ(list.icons[1].texture, 0u);
    std::ofstream(reached + "/000000AB.toml", std::ios::app) << "[unlocked.1]\n";
    std::filesystem::last_write_time(reached + "/000000AB.toml",
                                     std::filesystem::file_time_type::clock::now() + std::chrono::seconds(2));
    LoadAchievements(port, list);
    EXPECT_EQ(list.unlocked_count, 2);
}

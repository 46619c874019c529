// press_rows OUT: presses each row of the game's settings once, in a store that holds nothing else,
// and prints the line that this has changed. What the game reads then, and read before, is written as
// Play does it:
//   OUT/KEY/before, OUT/KEY/after
// Sliders go on to their end first, so that the difference is a large one.
#include "launcher_dash/drawn_list.h"
#include "support/sample_discs.h"

#include "pages/setting_table.h"
#include "play/game_settings.h"
#include "settings/file_settings.h"

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <iterator>

using namespace cvf::hub;
using cvf::Lines;
using dash::NavAction;
using Choices = std::vector<std::pair<std::string, std::string>>;

static std::string out;
static const ConnectedDevices devices = {{480}, {}};

// Some rows are there, or make a difference, only beside other choices. The first line is for all the others.
static const std::vector<std::pair<std::string, Choices>> needs = {
    {"", {}},
    {"upscaler_sharpness", {{"upscaler", "fsr"}}},
    {"stretch", {{"mod.widescreen", "false"}}},
    {"upscaler_mode", {{"upscaler", "fsr"}, {"upscaler_mode", "balanced"}, {"resolution", "1440"}}},
};

static Lines ChangedLines(const std::string& file, const Lines& before) {
    Lines after = cvf::ReadLines(file).value_or(Lines()), old = before, changed;
    std::ranges::sort(after);
    std::ranges::sort(old);
    std::ranges::set_difference(after, old, std::back_inserter(changed));
    std::erase_if(changed, [](const std::string& line) { return line.empty() || line[0] == '#'; });
    return changed;
}

struct Page {
    const char* section;
    DrawnList list;

    void Frame(cvf::SettingsStore& store, int press = -1) {
        list.Frame(
            store,
            [&](dash::Rows& rows) {
                DrawSettingRows(rows, PlayStationSettings(), section, Catalog()[0], store);
            },
            press);
    }
};

// The first press of these that changes the selected row.
static int Press(Page& page, TomlSettings& store, const Lines& before) {
    for (const NavAction press : {NavAction::right, NavAction::left, NavAction::a}) {
        page.Frame(store, (int)press);
        if (!ChangedLines(store.path, before).empty()) return (int)press;
    }
    return -1;
}

static size_t NeedOf(const std::string& key) {
    const auto found = std::ranges::find(needs, key, &std::pair<std::string, Choices>::first);
    return found == needs.end() ? 0 : (size_t)(found - needs.begin());
}

static bool IsSlider(const std::string& key) {
    return std::ranges::any_of(PlayStationSettings(), [&](const SettingRow& row) {
        return row.kind == RowKind::Percent && row.key == key;
    });
}

static void KeepFiles(const std::string& key) {
    std::filesystem::create_directory(out + "/" + key);
    for (const std::string folder : {"/before", "/after"})
        std::filesystem::rename(out + folder, out + "/" + key + folder);
}

// False when it changed more or less than one line.
static bool PressRow(Page& page, int row, size_t need) {
    for (const char* folder : {"/before", "/after"}) std::filesystem::create_directories(out + folder);
    const std::string file = out + "/chosen.toml";
    std::filesystem::remove(file);
    TomlSettings store(file);
    for (const auto& [key, value] : needs[need].second) store.Set(key, value);
    store.Save();
    const Lines before = cvf::ReadLines(file).value_or(Lines());
    WriteGameSettings(Catalog()[0], store, out + "/before", devices);
    page.list.state.selected = 0;
    for (int i = 0; i < row; i++) page.Frame(store, (int)NavAction::down);
    const int press = Press(page, store, before);
    const Lines changed = ChangedLines(file, before);
    if (changed.size() != 1) {
        std::cout << page.list.selected_label << " changes " << changed.size() << " lines" << std::endl;
        return false;
    }
    const std::string key = changed[0].substr(0, changed[0].find(" ="));
    if (NeedOf(key) != need) return true;
    std::cout << page.list.selected_label << ": " << changed[0] << std::endl;
    for (int i = 0; IsSlider(key) && i < 100; i++) page.Frame(store, press);
    WriteGameSettings(Catalog()[0], store, out + "/after", devices);
    KeepFiles(key);
    return true;
}

int main(int, char** words) {
    SetHub(PindleDashmire(sample_discs));
    out = words[1];
    bool right = true;
    for (const char* section : {"Display", "Graphics", "Controller", "Audio"})
        for (size_t need = 0; need < needs.size(); need++) {
            Page page = {section, {}};
            cvf::MemorySettings shown;
            for (const auto& [key, value] : needs[need].second) shown.Set(key, value);
            page.Frame(shown);
            const int count = page.list.state.count;
            for (int row = 0; row < count; row++) right &= PressRow(page, row, need);
        }
    return right ? 0 : 1;
}

/*
 * Reads the player's choices from a settings store, replaces those that aren't allowed, and writes
 * them into the game's own files. WriteGameSettings goes through player_settings and lets
 * SetChoice copy each one, or hand it to a function in `computed` where the screen, the
 * controllers or another choice have a say. The choices for mods and the vibration strength go
 * into files of their own, through WriteModSelection and WriteVibration.
 */
#include "play/game_settings.h"

#include "settings/file_settings.h"
#include "settings/ini_doc.h"

#include "config/input_ini.h"
#include "config/user_settings.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>

#include <fmt/format.h>

namespace cvf::hub {

// Without a value_key it names the feature itself: "wide" gives "mod.wide", and with the value_key
// "level" it is "mod.wide.level".
std::string OptionKey(const GameOption& option) {
    return std::string("mod.") + option.feature_id + (*option.value_key ? "." : "") + option.value_key;
}

// Whether "value=label,value=label" offers it.
static bool Offers(const std::string& choices, const std::string& value) {
    // The added comma and the "=" make it match whole values only: in "10=Low,20=High" the value
    // "20" is found as ",20=", but "0" isn't.
    return !value.empty() && ("," + choices).find("," + value + "=") != std::string::npos;
}

std::string OptionValue(const GameOption& option, SettingsStore& store) {
    const std::string value = store.Get(OptionKey(option), option.default_value);
    return Offers(option.choices, value) ? value : option.default_value;
}

static bool IsOn(const GameOption& option, SettingsStore& store) {
    return store.GetBool(OptionKey(option), std::string_view(option.default_value) == "true");
}

bool WidescreenOn(const GameInfo& game, SettingsStore& store) {
    // The first toggle of a game stands for widescreen, so the order of its options matters; a
    // game without one is never wide.
    const auto first = std::find_if(game.options.begin(), game.options.end(),
                                    [](const GameOption& option) { return option.is_toggle; });
    return first != game.options.end() && IsOn(*first, store);
}

// The kind of setting decides how the stored value is read: with no words it is a number, then
// come switches, then words. A number outside its range is moved to the nearer end, whereas an
// unknown word gives way to the initial one.
std::string Chosen(SettingsStore& store, std::string_view key) {
    const PlayerSetting& setting = player_setting(key);
    const SettingValues& values = setting.values;
    const std::string initial = setting.initial;
    if (!*values.words)
        return std::to_string(std::clamp(store.GetInt(key, std::stoi(initial)), values.low, values.high));
    if (values.is_switch()) return store.GetBool(key, initial == "on") ? "on" : "off";
    const std::string value = store.Get(key, initial);
    return word_place(values.words, value) < 0 ? initial : value;
}

// Only for settings that are numbers: std::stoi throws on a word.
static int ChosenNumber(SettingsStore& store, std::string_view key) { return std::stoi(Chosen(store, key)); }

int OutputHeight(SettingsStore& store, const ConnectedDevices& devices) {
    const std::string chosen = store.Get("resolution", player_setting("resolution").initial);
    // A text that is no number counts as 0 and so becomes 240.
    if (chosen != "screen") return std::clamp(std::atoi(chosen.c_str()), 240, 4320);
    const size_t monitor = (size_t)ChosenNumber(store, "monitor");
    // A monitor that is gone, or one without a height, leads to 1080.
    const int height = monitor < devices.screen_heights.size() ? devices.screen_heights[monitor] : 0;
    return height < 1 ? 1080 : height;
}

// The game draws in whole steps of the console's own lines; the nearest step counts.
int InternalHeight(SettingsStore& store, const ConnectedDevices& devices) {
    const int height = OutputHeight(store, devices), step = 240;
    if (Chosen(store, "upscaler") == "off") return height;
    const std::string mode = Chosen(store, "upscaler_mode");
    const double divisor = mode == "balanced" ? 1.7 : mode == "performance" ? 2.0 : 1.5;
    // With 1080 lines, "balanced" gives 1080 / 1.7 / 240 = 2.65, so 3 steps or 720 lines;
    // "performance" gives 2.25, so 480. At least one step stays for a very low screen.
    return std::max((int)std::lround(height / divisor / step), 1) * step;
}

// The second player gets what the first one leaves.
static std::string SecondPlayersDevice(const std::string& choice, bool first_has_pad, size_t pads) {
    if (choice == "none" || choice == "keyboard") return choice;
    // A pad is left over only if there are more than the first player uses; "controller" is
    // granted without counting.
    if (choice == "controller" || pads > (first_has_pad ? 1 : 0)) return "gamepad";
    // With a single pad in the first player's hands the keyboard is free; with no pad he needs the
    // keys himself.
    return first_has_pad && pads > 0 ? "keyboard" : "none";
}

static bool FirstHasPad(SettingsStore& store) { return Chosen(store, "p1_input") != "keyboard"; }

static std::string SecondPlayersDevice(SettingsStore& store, const ConnectedDevices& devices) {
    return SecondPlayersDevice(Chosen(store, "p2_input"), FirstHasPad(store), devices.controllers.size());
}

// The first player's keys play too while the own controller isn't there.
int KeyboardPlayer(SettingsStore& store, const ConnectedDevices& devices) {
    const bool has_pad = FirstHasPad(store) && !devices.controllers.empty();
    // Without a pad for the first player the keys are his, whatever the second one chose.
    return has_pad && SecondPlayersDevice(store, devices) == "keyboard" ? 2 : 1;
}

namespace {

struct Start {
    const GameInfo& game;
    SettingsStore& store;
    const ConnectedDevices& devices;
};

} // namespace

static std::string Word(bool value) { return value ? "true" : "false"; }

static void SetSize(IniDoc& file, const Start& start) {
    const int height = OutputHeight(start.store, start.devices);
    // 1080 lines make a window 1920 wide, or 1440 without widescreen.
    const int width = WidescreenOn(start.game, start.store) ? height * 16 / 9 : height * 4 / 3;
    file.Set("video", "window_width", std::to_string(std::clamp(width, 640, 7680)));
    file.Set("video", "internal_resolution", std::to_string(InternalHeight(start.store, start.devices)));
}

static void SetMovieZoom(IniDoc& file, const Start& start) {
    const bool on = WidescreenOn(start.game, start.store) && Chosen(start.store, "fmv_fill") == "on";
    file.Set("video", "fmv_fill", Word(on));
}

static void SetScanlines(IniDoc& file, const Start& start) {
    const int percent = ChosenNumber(start.store, "scanlines");
    file.Set("video", "scanlines", Word(percent > 0));
    // Two digits after the point: 5 percent becomes 0.05, not 0.5.
    file.Set("video", "scanline_strength", fmt::format("{}.{:02}", percent / 100, percent % 100));
}

static void SetSecondPlayer(IniDoc& file, const Start& start) {
    file.Set("controller", "p2_device", QuoteTomlString(SecondPlayersDevice(start.store, start.devices)));
}

static void SetDeadzone(IniDoc& file, const Start& start) {
    const int percent = ChosenNumber(start.store, "deadzone"), full_travel = 32767;
    // Multiplied before it is divided, since whole numbers would lose the percentage: 20 gives
    // 6553.
    file.Set("controller", "deadzone", std::to_string(percent * full_travel / 100));
}

// What depends on more than the choice itself, or is counted otherwise there.
static const std::map<std::string_view, void (*)(IniDoc&, const Start&)> computed = {
    {"resolution", SetSize},       {"fmv_fill", SetMovieZoom}, {"scanlines", SetScanlines},
    {"p2_input", SetSecondPlayer}, {"deadzone", SetDeadzone},
};

static void SetChoice(IniDoc& file, const PlayerSetting& setting, const Start& start) {
    const auto special = computed.find(setting.choice);
    if (special != computed.end()) return special->second(file, start);
    std::string value = Chosen(start.store, setting.choice);
    // The word's place in the player's list picks the word for the file, so both lists need the
    // same order, and .at throws if the second is shorter. Without a place the value goes out as
    // it is.
    const i32 place = word_place(setting.values.words, value);
    if (place >= 0) value = setting_words(written_words(setting)).at((size_t)place);
    for (const std::string& key : setting_words(setting.keys))
        file.Set(setting.section, key, TomlValueText(value));
}

// Features of other packages, and what the player chose for ours elsewhere, belong to the game's own menu.
static bool WriteModSelection(const GameInfo& game, SettingsStore& store, const std::string& folder) {
    std::error_code ignored; // then the file can't be written either
    std::filesystem::create_directories(folder, ignored);
    IniDoc file = IniDoc::Load(folder + "/state.toml", IniDoc::Toml);
    if (file.lines.empty())
        file.lines = {"format_version = 2", "# Written by the " + Hub().product_name + " launcher at Play."};
    file.SetTop("format_version", "2"); // the first version had no features
    for (const GameOption& option : game.options) {
        const IniDoc::Identity feature = {{"package_id", option.package_id}, {"id", option.feature_id}};
        const auto same = [&](const GameOption& other) {
            return other.is_toggle && other.package_id == std::string_view(option.package_id) &&
                   other.feature_id == std::string_view(option.feature_id);
        };
        // A feature's values and its toggle can be separate options with the same ids. Each of
        // them writes the `enabled` of that toggle, so their order doesn't matter, and a feature
        // without a toggle is on.
        const auto toggle = std::find_if(game.options.begin(), game.options.end(), same);
        const bool enabled = toggle == game.options.end() || IsOn(*toggle, store);
        file.SetInElement("feature", feature, "", "enabled", Word(enabled));
        if (*option.value_key)
            file.SetInElement("feature", feature, "values", option.value_key,
                              QuoteTomlString(OptionValue(option, store)));
    }
    return file.Save();
}

// Without a file the game makes one with full strength, so the same one is made here only for another
// strength.
static bool WriteVibration(int strength, const std::string& path) {
    IniDoc file = IniDoc::Load(path, IniDoc::Ini);
    if (file.lines.empty() && strength == 100) return true;
    if (file.lines.empty()) file.lines = SplitLines(default_input_ini);
    file.Set("controller", "vibration", std::to_string(strength));
    return file.Save();
}

bool WriteGameSettings(const GameInfo& game, SettingsStore& store, const std::string& folder,
                       const ConnectedDevices& devices) {
    IniDoc file = IniDoc::Load(folder + "/settings.toml", IniDoc::Toml);
    for (const PlayerSetting& setting : player_settings) SetChoice(file, setting, {game, store, devices});
    file.Set("launcher", "skip_launcher", "true");
    bool written = file.Save();
    if (written && !game.options.empty()) written = WriteModSelection(game, store, folder + "/mods");
    // WriteVibration stands first, so that it runs even when an earlier file failed.
    return WriteVibration(ChosenNumber(store, "vibration"), folder + "/input.ini") && written;
}

} // namespace cvf::hub

#include "play/game_settings.h"

#include "settings/ini_doc.h"

#include "config/input_ini.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

#include <fmt/format.h>

namespace cvf::hub {

std::string OptionKey(const GameOption& option) {
    return std::string("mod.") + option.feature_id + (*option.value_key ? "." : "") + option.value_key;
}

// Whether "value=label,value=label" offers it.
static bool Offers(const std::string& choices, const std::string& value) {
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
    const auto first = std::find_if(game.options.begin(), game.options.end(),
                                    [](const GameOption& option) { return option.is_toggle; });
    return first != game.options.end() && IsOn(*first, store);
}

int OutputHeight(SettingsStore& store, const ConnectedDevices& devices) {
    if (store.Get("resolution", "screen") != "screen")
        return std::clamp(store.GetInt("resolution", 0), 240, 4320);
    const size_t monitor = (size_t)std::max(store.GetInt("monitor", 0), 0);
    const int height = monitor < devices.screen_heights.size() ? devices.screen_heights[monitor] : 0;
    return height < 1 ? 1080 : height;
}

// The game draws in whole steps of the console's own lines; the nearest step counts.
int InternalHeight(SettingsStore& store, const ConnectedDevices& devices) {
    const int height = OutputHeight(store, devices), step = 240;
    const std::string upscaler = store.Get("upscaler", "off"), mode = store.Get("upscaler_mode", "quality");
    if (upscaler != "fsr" && upscaler != "nis") return height;
    const double divisor = mode == "balanced" ? 1.7 : mode == "performance" ? 2.0 : 1.5;
    return std::max((int)std::lround(height / divisor / step), 1) * step;
}

namespace {

// Values as the game's reader takes them. What it wouldn't know becomes the default.
struct Values {
    SettingsStore& store;

    std::string Flag(const char* key, bool fallback) const { return Word(store.GetBool(key, fallback)); }
    int Number(const char* key, int fallback, int low, int high) const {
        return std::clamp(store.GetInt(key, fallback), low, high);
    }
    std::string Percent(const char* key, int fallback, int low = 0, int high = 100) const {
        return std::to_string(Number(key, fallback, low, high));
    }
    // The first word is the default.
    std::string OneOf(const char* key, std::initializer_list<std::string> words) const {
        const std::string value = store.Get(key, *words.begin());
        return std::find(words.begin(), words.end(), value) == words.end() ? *words.begin() : value;
    }
    static std::string Word(bool value) { return value ? "true" : "false"; }
};

} // namespace

static void SetPicture(IniDoc& file, const Values& from, const GameInfo& game,
                       const ConnectedDevices& devices) {
    const auto set = [&](const char* key, const std::string& value) { file.Set("video", key, value); };
    const bool wide = WidescreenOn(game, from.store);
    const int height = OutputHeight(from.store, devices);
    const std::string mode = from.OneOf("window_mode", {"borderless", "fullscreen", "windowed"});
    set("fullscreen", mode == "fullscreen" ? "2" : mode == "borderless" ? "1" : "0");
    set("window_width", std::to_string(std::clamp(wide ? height * 16 / 9 : height * 4 / 3, 640, 7680)));
    set("internal_resolution", std::to_string(InternalHeight(from.store, devices)));
    set("monitor", std::to_string(std::max(from.store.GetInt("monitor", 0), 0)));
    set("vsync", QuoteTomlString(from.OneOf("vsync", {"on", "off", "adaptive", "vsync", "immediate"})));
    set("stretch", from.Flag("stretch", false));
    set("fmv_fill", Values::Word(wide && from.store.GetBool("fmv_fill", true)));
    set("fps_counter", from.Flag("fps_counter", false));
    set("rewind", from.Flag("rewind", false));
}

static void SetGraphics(IniDoc& file, const Values& from) {
    const auto set = [&](const char* key, const std::string& value) { file.Set("video", key, value); };
    const std::string smooth = Values::Word(from.OneOf("antialiasing", {"fxaa", "off"}) == "fxaa");
    const std::string precise = from.Flag("geometry_correction", true);
    const std::string filter = from.OneOf("screen_filter", {"off", "crt", "composite", "trinitron"});
    const int scanlines = from.Number("scanlines", 0, 0, 100);
    set("upscaler", QuoteTomlString(from.OneOf("upscaler", {"off", "fsr", "nis"})));
    set("upscaler_sharpness", from.Percent("upscaler_sharpness", 50));
    set("antialiasing", smooth);
    set("fxaa", smooth);
    set("texture_filtering", from.store.GetBool("texture_filtering", false) ? "\"bilinear\"" : "\"nearest\"");
    set("geometry_correction", precise);
    set("perspective_texturing", precise);
    set("sharpen", from.Percent("sharpen", 0));
    set("brightness", from.Percent("brightness", 100, 50, 150));
    set("crt_filter", QuoteTomlString(filter == "off" ? "raw" : filter));
    set("scanlines", Values::Word(scanlines > 0));
    set("scanline_strength", fmt::format("{}.{:02}", scanlines / 100, scanlines % 100));
}

static void SetSound(IniDoc& file, const Values& from) {
    const std::string latency = from.OneOf("audio_latency", {"low", "normal", "safe"});
    file.Set("audio", "volume", from.Percent("volume", 100));
    file.Set("audio", "latency_ms", latency == "normal" ? "150" : latency == "safe" ? "180" : "120");
    file.Set("audio", "spu_hq", from.Flag("spu_hq", false));
}

// The second player gets what the first one leaves.
static std::string SecondPlayersDevice(const std::string& choice, bool first_has_pad, size_t pads) {
    if (choice == "none" || choice == "keyboard") return choice;
    if (choice == "controller" || pads > (first_has_pad ? 1 : 0)) return "gamepad";
    return first_has_pad && pads > 0 ? "keyboard" : "none";
}

static bool FirstHasPad(SettingsStore& store) { return store.Get("p1_input", "auto") != "keyboard"; }

static std::string SecondPlayersDevice(SettingsStore& store, const ConnectedDevices& devices) {
    return SecondPlayersDevice(store.Get("p2_input", "auto"), FirstHasPad(store), devices.controllers.size());
}

// The first player's keys play too while the own controller isn't there.
int KeyboardPlayer(SettingsStore& store, const ConnectedDevices& devices) {
    const bool has_pad = FirstHasPad(store) && !devices.controllers.empty();
    return has_pad && SecondPlayersDevice(store, devices) == "keyboard" ? 2 : 1;
}

static void SetPlayers(IniDoc& file, const Values& from, const ConnectedDevices& devices) {
    file.Set("controller", "p1_device", FirstHasPad(from.store) ? "\"gamepad\"" : "\"keyboard\"");
    file.Set("controller", "p2_device", QuoteTomlString(SecondPlayersDevice(from.store, devices)));
    file.Set("controller", "deadzone", std::to_string(from.Number("deadzone", 10, 0, 50) * 32767 / 100));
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
        const auto toggle = std::find_if(game.options.begin(), game.options.end(), same);
        const bool enabled = toggle == game.options.end() || IsOn(*toggle, store);
        file.SetInElement("feature", feature, "", "enabled", Values::Word(enabled));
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
    const Values from{store};
    IniDoc file = IniDoc::Load(folder + "/settings.toml", IniDoc::Toml);
    SetPicture(file, from, game, devices);
    SetGraphics(file, from);
    SetSound(file, from);
    SetPlayers(file, from, devices);
    file.Set("launcher", "skip_launcher", "true");
    bool written = file.Save();
    if (written && !game.options.empty()) written = WriteModSelection(game, store, folder + "/mods");
    return WriteVibration(from.Number("vibration", 100, 0, 100), folder + "/input.ini") && written;
}

} // namespace cvf::hub

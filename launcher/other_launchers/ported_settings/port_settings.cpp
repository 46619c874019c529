#include "other_launchers/ported_settings/port_settings.h"

#include "app/devices.h"
#include "play/video_mode.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fmt/format.h>

namespace cvf::hub {

using enum RowKind;
using dash::Rows;

static bool HasVideoModes(const GameInfo&, SettingsStore&) { return Hub().has_video_modes; }
static bool HasNoVideoModes(const GameInfo&, SettingsStore&) { return !Hub().has_video_modes; }
static bool HasFrameRate(const GameInfo&, SettingsStore&) { return Hub().has_frame_rate; }
static bool Upscales(SettingsStore& store) { return store.Get("present_effect", "bilinear") != "bilinear"; }
static bool HasUpscalerMode(const GameInfo&, SettingsStore& store) {
    return Hub().has_upscalers && Upscales(store);
}
static bool HasRenderResolution(const GameInfo& game, SettingsStore& store) {
    return !Hub().has_video_modes && !HasUpscalerMode(game, store);
}

static int DesktopHeight() {
    const ConnectedDevices devices = FindDevices();
    const int height = devices.screen_heights.empty() ? 0 : devices.screen_heights[0];
    return height > 0 ? height : 1080;
}

struct Size {
    int width = 0, height = 0;
};

static Size ReadSize(const std::string& text) {
    Size size;
    std::sscanf(text.c_str(), "%dx%d", &size.width, &size.height);
    return size;
}

// One choice for two settings, or with video modes for all that make up a mode.
static void DrawWindowSize(Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore& store) {
    const Size usual = ReadSize(row.fallback);
    const std::string now = fmt::format("{}x{}", store.GetInt("window_width", usual.width),
                                        store.GetInt("window_height", usual.height));
    const std::vector<dash::ChoiceItem> items = ChoiceItems(row.choices);
    std::vector<std::string> labels;
    int index = -1, fallback = -1;
    for (const dash::ChoiceItem& item : items) {
        if (item.value == now) index = (int)labels.size();
        if (item.value == row.fallback) fallback = (int)labels.size();
        labels.push_back(item.label);
    }
    if (!rows.Choice(row.label, row.help, &index, labels, fallback)) return;
    const Size chosen = ReadSize(items[(size_t)index].value);
    if (Hub().has_video_modes) {
        WriteDefaultVideoMode(game, store, chosen.width, chosen.height, false, DesktopHeight());
    } else {
        store.SetInt("window_width", chosen.width);
        store.SetInt("window_height", chosen.height);
    }
    dash::SaveSettings(store);
}

// The port has a switch for each of its graphics interfaces, which allow tearing instead of stopping it.
static void DrawVerticalSync(Rows& rows, const SettingRow& row, const GameInfo&, SettingsStore& store) {
    static const char* const tearing = "d3d12_allow_variable_refresh_rate_and_tearing";
    bool on = !store.GetBool(tearing, true);
    if (!rows.Toggle(row.label, row.help, &on, false)) return;
    store.SetBool(tearing, !on);
    store.SetBool("vulkan_allow_present_mode_immediate", !on);
    dash::SaveSettings(store);
}

static std::string NameResolution(const GameInfo&, SettingsStore&) {
    return Hub().has_video_modes ? "resolution chosen under Display." : "render resolution you choose.";
}

// Without an upscaler the port draws at a size of its own.
static void FollowUpscaler(SettingsStore& store) {
    const std::string key = Hub().key_prefix + "render_quality";
    if (!Hub().has_upscalers) return;
    if (!Upscales(store))
        store.Set(key, "custom");
    else if (store.Get(key, "custom") == "custom")
        store.Set(key, "quality");
    dash::SaveSettings(store);
}

int UpscaleSteps(const std::string& mode, int height) {
    static const std::vector<std::pair<std::string, double>> modes = {
        {"native", 1.0}, {"quality", 1.5}, {"balanced", 1.7}, {"performance", 2.0}};
    const auto found = std::ranges::find(modes, mode, &std::pair<std::string, double>::first);
    if (found == modes.end()) return 0;
    const int steps = std::clamp((int)std::lround(std::max(height, 1) / found->second / 720), 1, 8);
    return mode == "performance" ? std::max(std::min(UpscaleSteps("quality", height) - 1, steps), 1) : steps;
}

static std::string TellDrawnSize(const GameInfo&, SettingsStore& store) {
    const int window = Hub().has_video_modes ? store.GetInt("window_height", 0) : 0;
    const int height = window > 0 ? window : DesktopHeight();
    const int steps = UpscaleSteps(store.Get(Hub().key_prefix + "render_quality", "quality"), height);
    if (!steps) return "";
    return fmt::format("{} {}p {}the game draws at {} × {}.", window > 0 ? "At" : "On your", height,
                       window > 0 ? "" : "screen ", 1280 * steps, 720 * steps);
}

static std::vector<SettingRow> PortPicture() {
    return {
        {"Display", Choice, "Window mode",
         "Fullscreen fills your screen. Windowed opens a window you can move and resize.", "fullscreen",
         "true", "true=Fullscreen,false=Windowed"},
        {"Display", Drawn, "Resolution",
         "The size the game is drawn at and shown, and the size of its window when windowed. Higher sizes look sharper and need a faster graphics card.",
         "", "1920x1080",
         "0x0=Your screen,1280x720=1280 × 720,1920x1080=1920 × 1080,2560x1440=2560 × 1440,3840x2160=3840 × 2160",
         0, 0, 0, HasVideoModes, nullptr, nullptr, DrawWindowSize},
        {"Display", Drawn, "Window size", "The size of the window when the game is windowed.", "", "0x0",
         "0x0=Automatic,1280x720=1280 × 720,1600x900=1600 × 900,1920x1080=1920 × 1080,2560x1440=2560 × 1440,3840x2160=3840 × 2160",
         0, 0, 0, HasNoVideoModes, nullptr, nullptr, DrawWindowSize},
        {"Display", Choice, "Monitor", "Which screen the game opens on.", "monitor", "0",
         "0=Main,1=Second,2=Third,3=Fourth"},
        {"Display", Drawn, "Vertical sync", "Matches the picture to your screen and stops tearing.", "", "",
         "", 0, 0, 0, nullptr, nullptr, nullptr, DrawVerticalSync},
        {"Display", Choice, "Frame rate",
         "30 is how the game ran on the Xbox 360. Higher is smoother and the game still runs at the right speed. No limit runs as fast as your PC allows.",
         "{}frame_rate", "60", "30=30,60=60,120=120,144=144,165=165,240=240,0=No limit", 0, 0, 0,
         HasFrameRate},
        {"Display", Toggle, "Keep the original shape",
         "Keeps the picture 16:9 with black bars instead of stretching it to fill a screen of another shape.",
         "present_letterbox", "on"},
        {"Graphics", Choice, "Upscaler",
         "Scales the picture up to your screen. AMD FSR 1 works on any graphics card, NVIDIA NIS suits NVIDIA cards. Off draws at the ",
         "present_effect", "bilinear", "bilinear=Off,fsr=AMD FSR 1,nis=NVIDIA NIS", 0, 0, 0, nullptr,
         NameResolution, FollowUpscaler},
        {"Graphics", Choice, "Upscaler mode",
         "Quality draws closest to your screen, Performance draws smaller for speed. The game draws in steps of its original 720p, so two modes can give the same size. ",
         "{}render_quality", "quality",
         "native=Native,quality=Quality,balanced=Balanced,performance=Performance", 0, 0, 0, HasUpscalerMode,
         TellDrawnSize},
        {"Graphics", Choice, "Render resolution",
         "Draws the game at a higher resolution for a sharper picture. Higher settings need a faster graphics card.",
         "resolution_scale", "1", "1=Original (720p),2=2x (1440p),3=3x (4K),4=4x,5=5x,6=6x", 0, 0, 0,
         HasRenderResolution},
        {"Graphics", Choice, "Anti aliasing", "Smooths jagged edges.", "swap_post_effect", "fxaa",
         "none=Off,fxaa=FXAA,fxaa_extreme=FXAA strong"},
        {"Graphics", Choice, "Texture filtering",
         "Keeps ground and wall textures sharp when seen at an angle.", "anisotropic_override", "3",
         "-1=Original,2=2x,3=4x,4=8x,5=16x"},
    };
}

const std::vector<SettingRow>& PortSettings() {
    static const std::vector<SettingRow> rows = [] {
        std::vector<SettingRow> all = PortPicture();
        for (SettingRow& row : PortControls()) all.push_back(std::move(row));
        all.push_back({"Audio", Toggle, "Mute", "Turns all game sound off.", "audio_mute", "off"});
        return all;
    }();
    return rows;
}

} // namespace cvf::hub

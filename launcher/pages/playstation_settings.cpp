// What a player of a PlayStation game can choose.
#include "pages/setting_table.h"

#include "app/devices.h"
#include "play/game_process.h"
#include "play/keyboard_keys.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace cvf::hub {

using enum RowKind;

static bool Upscales(const GameInfo&, SettingsStore& store) { return store.Get("upscaler", "off") != "off"; }
static bool DrawsAsShown(const GameInfo& game, SettingsStore& store) { return !Upscales(game, store); }

static std::string TellHeights(const GameInfo&, SettingsStore& store) {
    const ConnectedDevices devices = FindDevices();
    return fmt::format(" At {}p the game draws {} lines high.", OutputHeight(store, devices),
                       InternalHeight(store, devices));
}

static void DrawControllers(dash::Rows& rows, const SettingRow& row, const GameInfo&, SettingsStore&) {
    const std::string names = fmt::format("{}", fmt::join(FindDevices().controllers, ", "));
    rows.Info(row.label, names.empty() ? "None" : names);
}

// Read again every second: a player may have the file open beside the launcher.
static void DrawKeys(dash::Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore& store) {
    static std::vector<KeyGroup> groups;
    static std::string folder;
    static double next_look = 0;
    if (ImGui::GetTime() >= next_look) {
        folder = GameStart(game, false).folder;
        groups = KeyboardKeys(folder, KeyboardPlayer(store, FindDevices()));
        next_look = ImGui::GetTime() + 1;
    }
    rows.Header(row.label);
    for (const KeyGroup& group : groups) rows.Info(group.label, group.keys);
    rows.Note("Other keys: change keybinds.ini, which the game's first start writes into " + folder, true);
}

static void DrawModOptions(dash::Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore&) {
    for (const GameOption& option : game.options) {
        if (option.section != row.section) continue;
        const std::string key = OptionKey(option), fallback = option.default_value;
        if (*option.value_key)
            rows.ChoiceSetting(option.label, option.help, key, fallback, ChoiceItems(option.choices));
        else
            rows.ToggleSetting(option.label, option.help, key, fallback == "true");
    }
}

const std::vector<SettingRow>& PlayStationSettings() {
    static const std::vector<SettingRow> rows = {
        {"Display", Choice, "Window mode",
         "Borderless fills the screen at your desktop resolution. Alt+Enter switches while you play.",
         "window_mode", "borderless", "windowed=Windowed,borderless=Borderless,fullscreen=Exclusive"},
        {"Display", Choice, "Resolution",
         "The size the game is drawn at and shown, and the size of its window when windowed. Higher sizes look sharper and need a faster graphics card.",
         "resolution", "screen", "screen=Your screen,720=720p,1080=1080p,1440=1440p,2160=4K"},
        {"Display", Choice, "Monitor", "Which screen the game opens on.", "monitor", "0",
         "0=Main,1=Second,2=Third,3=Fourth"},
        {"Display", Choice, "Vertical sync",
         "Waits for the display before showing a frame, which stops tearing.", "vsync", "on",
         "off=Off,on=On,adaptive=Adaptive"},
        {.section = "Display", .kind = Drawn, .draw = DrawModOptions},
        {"Display", Toggle, "Widescreen movies",
         "The game's movies are made in 4:3. On zooms them to fill the 16:9 screen, trimming a little from the top and bottom. Off shows them in 4:3 with black bars at the sides.",
         "fmv_fill", "on", "", 0, 0, 0, WidescreenOn},
        {"Display", Toggle, "Fill the screen",
         "Off keeps the picture's shape, with black bars where the screen is wider. On stretches it to fill the screen.",
         "stretch", "off"},
        {"Display", Toggle, "Frame rate counter",
         "Shows the frame rate in the top left corner while you play.", "fps_counter", "off"},
        {"Display", Toggle, "Rewind",
         "F8 shows the last seconds while you play, to go on from any of them. Takes about 200 MB of memory.",
         "rewind", "off"},
        {"Graphics", Choice, "Upscaler",
         "Draws the game smaller and scales it up to the resolution sharply. Off draws at the resolution chosen under Display.",
         "upscaler", "off", "off=Off,fsr=Edge upscaler,nis=Sharp upscaler"},
        {"Graphics", Choice, "Upscaler mode",
         "Quality draws closest to the resolution, Performance draws smaller for speed.", "upscaler_mode",
         "quality", "quality=Quality,balanced=Balanced,performance=Performance", 0, 0, 0, Upscales,
         TellHeights},
        {"Graphics", Percent, "Upscaler sharpness", "How much the upscaler sharpens the picture.",
         "upscaler_sharpness", "50", "", 0, 100, 5, Upscales},
        {"Graphics", Choice, "Anti aliasing", "Smooths jagged edges (FXAA).", "antialiasing", "fxaa",
         "off=Off,fxaa=FXAA"},
        {"Graphics", Toggle, "Smooth textures",
         "Bilinear filtering. Off keeps the original sharp texture pixels.", "texture_filtering", "off"},
        {"Graphics", Toggle, "Stable geometry",
         "Sub pixel precision: stops the PlayStation's polygon wobble.", "geometry_correction", "on"},
        {.section = "Graphics", .kind = Drawn, .draw = DrawModOptions},
        {"Graphics", Percent, "Sharpening", "Sharpens the final picture.", "sharpen", "0", "", 0, 100, 5,
         DrawsAsShown},
        {"Graphics", Percent, "Brightness", "100% is the original picture.", "brightness", "100", "", 50, 150,
         5},
        {"Graphics", Choice, "Screen filter", "Makes the picture look like it is on an old TV.",
         "screen_filter", "off", "off=Off,crt=CRT,composite=Composite,trinitron=Trinitron"},
        {"Graphics", Percent, "Scanlines", "Dark lines between the picture's rows, like a CRT. 0% is off.",
         "scanlines", "0"},
        {"Controller", Choice, "Player 1",
         "Automatic uses a controller as soon as one is switched on, even after the game has started.",
         "p1_input", "auto", "auto=Automatic,keyboard=Keyboard"},
        {"Controller", Choice, "Player 2",
         "For two player games. Automatic uses a second controller, or the keyboard when player 1 has a controller. It counts the controllers that are on when you press Play.",
         "p2_input", "auto", "auto=Automatic,controller=Controller,keyboard=Keyboard,none=Off"},
        {.section = "Controller", .kind = Drawn, .label = "Connected controllers", .draw = DrawControllers},
        {"Controller", Percent, "Vibration", "How strongly the controller rumbles. 0% switches it off.",
         "vibration", "100", "", 0, 100, 10},
        {"Controller", Percent, "Stick deadzone",
         "How far a stick moves before the game notices. Raise it if a worn stick drifts.", "deadzone", "10",
         "", 0, 50, 1},
        {.section = "Controller", .kind = Drawn, .label = "KEYBOARD", .draw = DrawKeys},
        {"Audio", Percent, "Volume", "The game's overall volume.", "volume", "100"},
        {"Audio", Choice, "Sound delay",
         "How much sound is buffered ahead. Low lines sound up best with the picture; Safe rides out stutters on slow or busy PCs without crackling.",
         "audio_latency", "low", "low=Low,normal=Normal,safe=Safe"},
        {"Audio", Toggle, "High quality audio",
         "Smoother resampling of the PlayStation's sound chip, for a little more CPU.", "spu_hq", "off"},
    };
    return rows;
}

} // namespace cvf::hub

// What a player of a PlayStation game can choose.
#include "pages/setting_table.h"

#include "app/devices.h"
#include "play/game_process.h"
#include "play/keyboard_keys.h"

#include "config/user_settings.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace cvf::hub {

using enum RowKind;

// Anything other than "off" counts as upscaling, so a new upscaler needs no change here.
static bool Upscales(const GameInfo&, SettingsStore& store) { return Chosen(store, "upscaler") != "off"; }
// The exact opposite of Upscales: of the rows "Upscaler sharpness" and "Sharpening", one is shown
// and the other hidden.
static bool DrawsAsShown(const GameInfo& game, SettingsStore& store) { return !Upscales(game, store); }

static std::string TellHeights(const GameInfo&, SettingsStore& store) {
    // Runs whenever the row is drawn, since DrawRow builds the help anew each time. The heights so
    // follow a changed resolution or upscaler mode at once.
    const ConnectedDevices devices = FindDevices();
    // The text starts with a space because DrawRow appends it directly to the row's fixed help.
    return fmt::format(" At {}p the game draws {} lines high.", OutputHeight(store, devices),
                       InternalHeight(store, devices));
}

static void DrawControllers(dash::Rows& rows, const SettingRow& row, const GameInfo&, SettingsStore&) {
    // Joining an empty list gives an empty string, which is what the "None" below is chosen by.
    const std::string names = fmt::format("{}", fmt::join(FindDevices().controllers, ", "));
    rows.Info(row.label, names.empty() ? "None" : names);
}

// Read again every second: a player may have the file open beside the launcher.
static void DrawKeys(dash::Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore& store) {
    // Kept between frames, so that the folder and the devices are looked at once a second and not
    // at every draw. The three belong to no particular game or store: a change of either shows at
    // the next look. next_look starts at 0, so the first call always reads.
    static std::vector<KeyGroup> groups;
    static std::string note;
    static double next_look = 0;
    if (ImGui::GetTime() >= next_look) {
        const std::string folder = GameStart(game, false).folder;
        const int player = KeyboardPlayer(store, FindDevices());
        groups = KeyboardKeys(folder, player, KeyLabel);
        note = HowToChangeKeys(folder, player);
        next_look = ImGui::GetTime() + 1;
    }
    rows.Header(row.label);
    for (const KeyGroup& group : groups) rows.Info(group.label, group.keys);
    rows.Note(note, true);
}

static void DrawModOptions(dash::Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore&) {
    // The table below has one of these rows under Display and one under Graphics, and each draws
    // the game's options of its own section at that place. An option with another section needs
    // such a row there too, or it isn't drawn by this table.
    for (const GameOption& option : game.options) {
        if (option.section != row.section) continue;
        // These defaults write a switch as "true", while DrawRow compares the default of a table
        // row with "on". The two spellings must not be mixed up.
        const std::string key = OptionKey(option), fallback = option.default_value;
        // An option with an empty value_key is a switch, any other is a choice from its list. The
        // first character is read directly, so value_key must not be null.
        if (*option.value_key)
            rows.ChoiceSetting(option.label, option.help, key, fallback, ChoiceItems(option.choices));
        else
            rows.ToggleSetting(option.label, option.help, key, fallback == "true");
    }
}

// A row of player_settings, which has all but its texts. `labels` are those of its words, or of its first
// numbers; words without one are taken, but not offered.
static SettingRow Row(std::string section, std::string_view key, std::string label, std::string help,
                      std::string_view labels = "", decltype(SettingRow::shown) shown = nullptr,
                      decltype(SettingRow::more_help) more_help = nullptr) {
    // Range, default and store key come from the player setting, so that the table below adds only
    // what is shown. setting.choice becomes the row's key, and `key` serves just to find the
    // setting.
    const PlayerSetting& setting = player_setting(key);
    const SettingValues& values = setting.values;
    // Percent is the starting kind: a setting that is no switch and has no labels stays a slider
    // from low to high in steps, like the volume.
    SettingRow row = {std::move(section), Percent, std::move(label), std::move(help), setting.choice};
    row.fallback = setting.initial;
    row.minimum = values.low, row.maximum = values.high, row.step = values.step;
    row.shown = shown, row.more_help = more_help;
    // Labels win over this: a switch that is given labels becomes a Choice further down, and only
    // one without them stays a Toggle.
    if (values.is_switch()) row.kind = Toggle;
    if (labels.empty()) return row;
    row.kind = Choice;
    const std::vector<std::string> words = setting_words(values.words);
    // Labels are matched to values by position, counting up from the lowest value, so their order
    // must follow that of the words or numbers. With words, `i` is an index into them. More labels
    // than words make at() throw when the table is first built, while fewer leave the last words
    // without an entry.
    for (int i = values.low; const std::string& each : setting_words(labels)) {
        const std::string value = words.empty() ? std::to_string(i) : words.at((size_t)i);
        // Builds the "value=label" list that ChoiceItems takes apart again. Labels
        // "Low,Normal,Safe" for a setting without words whose lowest value is 0 give
        // "0=Low,1=Normal,2=Safe". A comma always starts the next entry, so no label can contain
        // one.
        row.choices += (row.choices.empty() ? "" : ",") + value + "=" + each;
        i++;
    }
    return row;
}

// The table is built at the first call and then kept until the program ends, so the reference
// stays valid. Texts that change must therefore come from more_help or a draw function, as those
// run at each draw. Rows of a section appear in the order they have here.
const std::vector<SettingRow>& PlayStationSettings() {
    // The Drawn rows name just the fields they use. Their key stays empty, and their draw function
    // does all the work, including any storing of settings.
    static const std::vector<SettingRow> rows = {
        Row("Display", "window_mode", "Window mode",
            "Borderless fills the screen at your desktop resolution. Alt+Enter switches while you play.",
            "Windowed,Borderless,Exclusive"),
        Row("Display", "resolution", "Resolution",
            "The size the game is drawn at and shown, and the size of its window when windowed. Higher sizes look sharper and need a faster graphics card.",
            "Your screen,720p,1080p,1440p,4K"),
        Row("Display", "monitor", "Monitor", "Which screen the game opens on.", "Main,Second,Third,Fourth"),
        Row("Display", "vsync", "Vertical sync",
            "Waits for the display before showing a frame, which stops tearing.", "Off,On,Adaptive"),
        {.section = "Display", .kind = Drawn, .draw = DrawModOptions},
        Row("Display", "fmv_fill", "Widescreen movies",
            "The game's movies are made in 4:3. On zooms them to fill the 16:9 screen, trimming a little from the top and bottom. Off shows them in 4:3 with black bars at the sides.",
            "", WidescreenOn),
        Row("Display", "stretch", "Fill the screen",
            "Off keeps the picture's shape, with black bars where the screen is wider. On stretches it to fill the screen."),
        Row("Display", "fps_counter", "Frame rate counter",
            "Shows the frame rate in the top left corner while you play."),
        Row("Display", "rewind", "Rewind",
            "F8 shows the last seconds while you play, to go on from any of them. Takes about 200 MB of memory."),
        Row("Graphics", "upscaler", "Upscaler",
            "Draws the game smaller and scales it up to the resolution sharply. Off draws at the resolution chosen under Display.",
            "Off,Edge upscaler,Sharp upscaler"),
        Row("Graphics", "upscaler_mode", "Upscaler mode",
            "Quality draws closest to the resolution, Performance draws smaller for speed.",
            "Quality,Balanced,Performance", Upscales, TellHeights),
        Row("Graphics", "upscaler_sharpness", "Upscaler sharpness",
            "How much the upscaler sharpens the picture.", "", Upscales),
        Row("Graphics", "antialiasing", "Anti aliasing", "Smooths jagged edges (FXAA).", "Off,FXAA"),
        Row("Graphics", "texture_filtering", "Smooth textures",
            "Bilinear filtering. Off keeps the original sharp texture pixels."),
        Row("Graphics", "geometry_correction", "Stable geometry",
            "Sub pixel precision: stops the PlayStation's polygon wobble."),
        {.section = "Graphics", .kind = Drawn, .draw = DrawModOptions},
        Row("Graphics", "sharpen", "Sharpening", "Sharpens the final picture.", "", DrawsAsShown),
        Row("Graphics", "brightness", "Brightness", "100% is the original picture."),
        Row("Graphics", "screen_filter", "Screen filter", "Makes the picture look like it is on an old TV.",
            "Off,CRT,Composite,Trinitron"),
        Row("Graphics", "scanlines", "Scanlines",
            "Dark lines between the picture's rows, like a CRT. 0% is off."),
        Row("Controller", "p1_input", "Player 1",
            "Automatic uses a controller as soon as one is switched on, even after the game has started.",
            "Automatic,Keyboard"),
        Row("Controller", "p2_input", "Player 2",
            "For two player games. Automatic uses a second controller, or the keyboard when player 1 has a controller. It counts the controllers that are on when you press Play.",
            "Automatic,Controller,Keyboard,Off"),
        {.section = "Controller", .kind = Drawn, .label = "Connected controllers", .draw = DrawControllers},
        Row("Controller", "vibration", "Vibration",
            "How strongly the controller rumbles. 0% switches it off."),
        Row("Controller", "deadzone", "Stick deadzone",
            "How far a stick moves before the game notices. Raise it if a worn stick drifts."),
        {.section = "Controller", .kind = Drawn, .label = "KEYBOARD", .draw = DrawKeys},
        Row("Audio", "volume", "Volume", "The game's overall volume."),
        Row("Audio", "audio_latency", "Sound delay",
            "How much sound is buffered ahead. Low lines sound up best with the picture; Safe rides out stutters on slow or busy PCs without crackling.",
            "Low,Normal,Safe"),
        Row("Audio", "spu_hq", "High quality audio",
            "Smoother resampling of the PlayStation's sound chip, for a little more CPU."),
    };
    return rows;
}

} // namespace cvf::hub

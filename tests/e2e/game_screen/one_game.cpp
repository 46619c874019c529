// one_game PAGE [PICTURE]: a launcher for one game that was made for another console, opened at a page. With
// PICTURE it only draws it into that file; the page "question" is the first one with a question above it.
// one_game launcher OPTIONS: the launcher for several games, whose catalogue has this one.
#include "app/window.h"
#include "dash/drawing.h"
#include "other_launchers/game_screen/screen.h"
#include "other_launchers/game_screen/updates_rows.h"
#include "other_launchers/ported_settings/achievements.h"
#include "other_launchers/ported_settings/port_settings.h"
#include "start/launcher.h"
#include "start/loop.h"
#include "work/game_folders.h"

#include <cmath>
#include <cstring>

using namespace cvf;

// Shows a launcher screen filled with made-up content, so that its pages can be looked at or drawn
// into a picture without a real game. main describes a hub with this one game and either hands
// over to the full launcher or opens OneGame in a window. OneGame configures a LauncherScreen
// whose pages call back into its draw methods, and these read the settings, achievements, update
// state and job that it owns. The loop in ShowScreen drives it through Frame and Poll until it
// ends.
static const hub::GameInfo game = {
    .id = "harbour",
    .title = "Lantern Harbour",
    .exe_name = "one_game.exe", // this program, as the launcher looks for it
    .title_id = 0x4D53A001,
    .accent = {0.2f, 0.6f, 0.9f, 1},
    .source_version = "1.0",
    .source_file = "harbour.iso",
    .source_size = "4 MB",
    .media_id = "2F0A11C7",
    .has_native_mouse = 1,
    .variants = {},
    .options = {},
};

class OneGame : public hub::Screen {
  public:
    // Configure runs while the members are still being built. It may use store, which is declared
    // before screen, but job comes after screen and does not exist yet; the pages reach it only
    // later, when they are drawn. No page is called "question", so the search falls back to the
    // first one and the prompt is laid over it.
    explicit OneGame(const std::string& page) : screen(Configure()) {
        hub::LoadAchievements(game, achievements);
        screen.SelectPage(screen.FindPage(page));
        if (page == "question")
            screen.ShowPrompt({"Your settings are from another version",
                               {"The game can go on with them, or begin anew with its own."},
                               "Your saves stay as they are.",
                               {{"Play", true, true}, {"Play with new settings", false, true}, {"Back"}}});
        // The job stands at 42 of 100 for as long as it runs, so pictures of its row come out
        // alike. It returns only once task.cancel is set, so whoever waits for its end has to set
        // that first.
        job.Start("Reading the disc", [](Task& task) {
            task.total = 100;
            task.done = 42;
            while (!task.cancel) std::this_thread::sleep_for(std::chrono::milliseconds(5));
            return "Cancelled.";
        });
    }
    // Any result other than Stay ends the screen.
    bool Frame() override { return screen.Frame() == ScreenResult::Stay; }
    bool Poll() override { return true; }

  private:
    // The page callbacks capture this and the config holds the address of store, so the object
    // must stay where it was built and outlive their use. DrawPicture and DrawKeys need no members
    // and are passed as plain functions.
    LauncherScreenConfig Configure() {
        LauncherScreenConfig config;
        config.title = game.title;
        config.subtitle = "A port of the lighthouse keeper's game";
        config.theme = AccentTheme(BlueGoldTheme(), {0.95f, 0.55f, 0.2f, 1});
        config.fonts = LoadSystemFonts(18);
        config.store = &store;
        config.header_shade = true;
        config.paint_header = PaintSea;
        config.footer_hint = "Enter plays, Ctrl+S saves";
        config.footer_note = "Version 1.0";
        config.pages = {{"Game", "How things stand", [this](Ui& ui) { DrawGame(ui); }},
                        {"Picture", "", DrawPicture, [] { return true; }},
                        {"Keys", "What you press", DrawKeys},
                        {"Achievements", "", [this](Ui& ui) { DrawAchievements(ui); }},
                        {"Updates", "", [this](Ui& ui) { DrawUpdates(ui); }}};
        return config;
    }

    // Blends from sky at the upper corners to glow at the lower ones, then lays a row of dark
    // circles over the bottom as waves. The circles stand 24 units apart with a radius of 22, so
    // neighbours overlap and leave no gaps. paint.scale must be above zero, or x would never
    // advance.
    static void PaintSea(const HeaderPaint& paint) {
        const ImU32 sky = IM_COL32(24, 46, 92, 255), glow = IM_COL32(210, 110, 70, 255);
        paint.draw_list->AddRectFilledMultiColor(paint.min, paint.max, sky, sky, glow, glow);
        for (float x = paint.min.x; x < paint.max.x; x += 24 * paint.scale) {
            // The centres move between 18 and 30 units above the lower edge. The sine takes
            // unscaled pixels, so a wave is about 251 pixels long at any scale, while its height
            // grows with the scale.
            const float y = paint.max.y - (24 + 6 * std::sin(x / 40)) * paint.scale;
            paint.draw_list->AddCircleFilled({x, y}, 22 * paint.scale, IM_COL32(16, 40, 80, 255));
        }
    }

    // Puts the three kinds of card and a running job on one page, so a single picture shows them
    // together.
    void DrawGame(Ui& ui) {
        ui.StatusCard(UiCard::Good, "Your disc is installed", "All files have their right size.");
        ui.StatusCard(UiCard::Warning, "No gamepad is connected", "You can play with the keyboard.");
        ui.StatusCard(UiCard::Busy, "Looking for a new version", "", 0.6f);
        ui.TaskRow(job);
        ui.Heading("More");
        ui.Paragraph("Saves lie in a folder of their own and stay when the game is removed.");
        ui.OpenFolderRow("Save folder", "Your profile and saves.", "Open", hub::UserDataDir(game));
        ui.ResetSettingsRow();
    }

    static void DrawPicture(Ui& ui) {
        ui.ChoiceSetting("Window mode", "Fullscreen fills your screen.", "mode", "full",
                         {{"full", "Fullscreen"}, {"window", "Windowed"}}, 3);
        ui.ChoiceSetting("Frame rate", "", "rate", "60",
                         {{"30", "30"}, {"60", "60"}, {"120", "120"}, {"0", "No limit"}}, 3);
        ui.ToggleSetting("Vertical sync", "Stops tearing.", "vsync", true, "Off", "On");
        // The doubled percent sign prints one, so 100 reads as "100%".
        ui.IntSetting("Brightness", "", "brightness", 100, 50, 150, "%d%%", 5);
        ui.FloatSetting("Sharpness", "", "sharpness", 0.4f, 0, 1, "%.2f");
        ui.TextSetting("Name", "Others see it when you play together.", "name", "Keeper");
        ui.ShowLauncherSetting("show_launcher");
    }

    // The label is also the name under which the key is stored. A row gives a key only in the
    // frame in which one was chosen; its name goes into the store, where the next frame reads it
    // back. Until then the row shows Space. Nothing here keeps two actions from having the same
    // key.
    static void DrawKeys(Ui& ui) {
        for (const char* label : {"Jump", "Light the lamp", "Ring the bell"})
            if (const auto key = ui.KeyRow(label, "", ui.Store()->Get(label, "Space")))
                ui.Store()->Set(label, ImGui::GetKeyName(*key));
        ui.TextRow("Mouse", "Turns the camera.");
    }

    void DrawAchievements(Ui& ui) {
        ui.AchievementSummary(achievements.unlocked_count, (int)achievements.entries.size(),
                              achievements.unlocked_points, achievements.total_points);
        ui.AchievementGrid(achievements.icons, achievements.entries, 2);
    }

    // Fills in the result of a check by hand, so the rows have something to show without one. This
    // happens in every frame: a release that is already there keeps its version, but its page and
    // the status text are written anew.
    void DrawUpdates(Ui& ui) {
        UpdaterConfig source;
        source.current_version = "1.0-beta.2";
        source.beta_repo = "maker/harbour-beta";
        if (!updates.check.release) updates.check.release.emplace().version = "1.0";
        updates.check.release->page_url = "https://games.test/harbour";
        updates.status = "Version 1.0 is out. You have version 1.0-beta.2.";
        UpdatesRows(ui, updates, source, {"channel", "check_at_start", "beta", {}});
    }

    // The order of these members counts: screen is built from store and so must come after it.
    // They are destroyed in reverse, so job goes first, while the screen and the rest still exist.
    MemorySettings store;
    UpdatesState updates;
    hub::AchievementList achievements;
    LauncherScreen screen;
    Task job;
};

// Returns 1 when no window can be opened, otherwise the status of the loop.
static int ShowScreen(const std::string& page, const std::string& picture) {
    SDL_Window* window = hub::OpenWindow({game.title, false, !picture.empty()});
    if (!window) return 1;
    hub::StartDrawing(window);
    int status;
    {
        OneGame screen(page);
        status = hub::RunLoop(window, screen, {picture, 20, {}});
    }
    hub::StopDrawing();
    hub::CloseWindow(window);
    return status;
}

int main(int count, char** words) {
    if (count < 2) return 2;
    hub::HubInfo definition;
    definition.product_name = game.title;
    definition.data_dir_name = definition.id = "one_game";
    definition.catalog = {game};
    if (!std::strcmp(words[1], "launcher")) {
        hub::AddPortSettings();
        // Moving on by one word puts "launcher" in the place of the program's name, so the options
        // start at index 1 as RunLauncher would find them in a main of its own.
        return hub::RunLauncher(definition, count - 1, words + 1);
    }
    // The hub is set before the screen is built, because OneGame loads achievements in its
    // constructor and later asks for the game's data folder.
    hub::SetHub(definition);
    return ShowScreen(words[1], count > 2 ? words[2] : "");
}

// The settings of one game, and what belongs to it on the disk: saves, backups, its files.
#include "pages/other_games.h"
#include "pages/pages.h"
#include "pages/setting_table.h"
#include "pages/settings_page.h"

#include "dash/overlays.h"
#include "work/desktop.h"

#include <algorithm>
#include <map>

namespace cvf::hub {

using dash::Rows;

const OtherGames* other_games;

static void ChangeSaves(GameState& state, const char* status, const char* outcome, Task::Body body) {
    if (state.backup_task.Start(status, std::move(body))) state.backup_outcome = outcome;
}

// On a disk that knows no locks, only the launcher can tell that its game runs.
static void ReplaceSaves(const App& app, GameState& state, const char* status, const char* outcome,
                         Task::Body body) {
    if (app.GameRunning()) return dash::ShowMessage(game_runs_text, true);
    ChangeSaves(state, status, outcome, std::move(body));
}

static void DrawSaves(App& app, int index, Rows& rows) {
    const GameInfo& game = Catalog()[(size_t)index];
    GameState& state = *app.games[(size_t)index];
    const bool free = state.backup_task.state != Running;
    rows.Header("SAVES");
    if (rows.Link("Back up saves", "Makes a zip of your saves in the backups folder.", "Back up now") && free)
        ChangeSaves(state, "Backing up", "Your saves are backed up.",
                    [&game](Task& its) { return MakeSaveBackup(its, game); });
    for (const BackupEntry& backup : app.Backups(index)) {
        const bool chosen = rows.Link(
            "Backup from " + backup.label,
            "Puts this backup in place of your saves. Your current saves are backed up first.", "Restore");
        const auto restore = [&app, &state, &game, path = backup.path] {
            ReplaceSaves(app, state, "Restoring", "Your saves are those of the backup now.",
                         [&game, path](Task& its) { return RestoreSaveBackup(its, game, path); });
        };
        if (chosen && free)
            dash::Confirm("Restore this backup?",
                          "Your current saves are backed up first, so you can go back.", "Restore", restore);
    }
    const char* const kept = game.kind == PlayStationDisc
                                 ? "Where the game keeps your memory cards."
                                 : "Where the game keeps your profile, saves and achievements.";
    if (rows.Link("Open the save folder", kept, "")) ShowFolder(UserDataDir(game));
    if (rows.Link("Open the backups folder", "Your save backups.", "")) ShowFolder(SaveBackupsDir(game));
    if (rows.Link("Delete saves", "Removes your saves. A backup is made first.", "") && free)
        dash::Confirm("Delete your saves?", "A backup is made first, so you can restore them later.",
                      "Delete", [&app, &state, &game] {
                          ReplaceSaves(app, state, "Deleting saves",
                                       "Your saves are deleted. A backup of them is kept.",
                                       [&game](Task& its) { return DeleteSaves(its, game); });
                      });
}

static void DrawInstall(App& app, int index, Rows& rows) {
    const GameInfo& game = Catalog()[(size_t)index];
    GameState& state = *app.games[(size_t)index];
    const bool package = game.kind == Xbox360Package;
    const std::string source = package ? "copy" : "disc", image = package ? "package" : "disc image";
    rows.Header("INSTALL");
    if (rows.Link("Open the game folder", "The game's program files and the files from your " + source + ".",
                  ""))
        ShowFolder(GameDir(game));
    if (state.install_state == ReadyToPlay &&
        rows.Link(package ? "Reinstall from your copy" : "Reinstall from disc",
                  "Copies the game files from your " + image + " again.", ""))
        app.OpenInstallPage(index);
    if (!state.has_installed_files) return;
    if (rows.Link("Remove game", "Deletes the game from this PC. Your saves and backups stay.", "") &&
        state.backup_task.state != Running)
        app.RemoveGame(index);
}

static void DrawSavesAndInstall(App& app, int index, Rows& rows) {
    const Task& task = app.games[(size_t)index]->backup_task;
    if (task.state == Running) rows.Progress(task.Status(), task.Progress());
    DrawSaves(app, index, rows);
    DrawInstall(app, index, rows);
}

static void DrawUpdates(App& app, int index, Rows& rows) {
    GameState& state = *app.games[(size_t)index];
    rows.Info("Version", state.install_state == ProgramMissing ? "Not downloaded" : Hub().version);
    if (app.JobRuns(index))
        rows.Progress(state.jobs.task.Status(), state.jobs.task.Progress());
    else if (rows.Link("Check for updates", "Looks for a new version now and installs it.", ""))
        CheckGameUpdates(state.jobs);
    const bool about_updates =
        state.jobs.told == GameJobKind::UpdateCheck || state.jobs.told == GameJobKind::ProgramUpdate;
    if (!app.JobRuns(index) && about_updates && !state.jobs.message.empty())
        rows.Note(state.jobs.message, false);
    if (Hub().release_repo.empty()) return;
    if (rows.Link("Release notes", "What is new in each version, on GitHub.", ""))
        OpenUrl("https://github.com/" + Hub().release_repo + "/releases");
    rows.Info("Releases from", Hub().release_repo);
}

static void DescribeDiscs(const GameInfo& game, const DiscVariant* installed, Rows& rows) {
    rows.Note(
        game.title +
            std::string(
                " for PC, made by static recompilation of the PlayStation game with vantrel. You need your own disc."),
        false);
    rows.Info("Game", game.title);
    rows.Info("Installed disc",
              installed ? installed->region + std::string(" (") + installed->serial + ")" : "None yet");
    for (const DiscVariant& each : game.variants) {
        std::string region = each.region;
        std::ranges::transform(region, region.begin(),
                               [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
        rows.Header(region + " DISC");
        rows.Info("Serial", each.serial);
        rows.Info("Disc image", each.cue_name + std::string(", ") + each.size_text);
        rows.Info("SHA1", each.sha1);
        rows.Info("MD5", each.md5);
        rows.Info("CRC32", each.crc32);
    }
}

static void DrawAbout(App& app, int index, Rows& rows) {
    const GameInfo& game = Catalog()[(size_t)index];
    GameState& state = *app.games[(size_t)index];
    if (game.kind == PlayStationDisc)
        DescribeDiscs(game, state.disc.variant, rows);
    else if (other_games)
        other_games->about(game, rows);
    rows.Info("Settings file", GameSettingsPath(game));
    if (!rows.Link("Reset all settings", "Puts every setting of this game back to how it started.", ""))
        return;
    dash::Confirm("Reset all settings?",
                  "Every setting of " + std::string(game.title) + " goes back to how it started.", "Reset",
                  [&state] {
                      state.settings->ResetAll();
                      if (!state.settings->Save())
                          dash::ShowMessage("The settings could not be saved.", true);
                  });
}

static std::vector<Section> GameSections(App& app, int index) {
    std::vector<Section> sections;
    const GameInfo& game = Catalog()[(size_t)index];
    SettingsStore& store = *app.games[(size_t)index]->settings;
    if (game.kind == PlayStationDisc)
        for (const char* title : {"Display", "Graphics", "Controller", "Audio"})
            sections.push_back({title, [title, &game, &store](Rows& rows) {
                                    DrawSettingRows(rows, PlayStationSettings(), title, game, store);
                                }});
    else if (other_games)
        sections = other_games->settings(app, index);
    sections.push_back(
        {"Saves and install", [&app, index](Rows& rows) { DrawSavesAndInstall(app, index, rows); }});
    sections.push_back({"Updates", [&app, index](Rows& rows) { DrawUpdates(app, index, rows); }});
    sections.push_back({"About", [&app, index](Rows& rows) { DrawAbout(app, index, rows); }});
    return sections;
}

void DrawGameSettingsPage(App& app) {
    static std::map<int, PageState> states; // by game
    static int visit = -1;
    const int index = app.current_game;
    PageState& state = states[index];
    const std::vector<Section> sections = GameSections(app, index);
    if (visit != app.visit) {
        const auto asked = std::ranges::find(sections, app.settings_section, &Section::title);
        state.in_rows = !app.settings_section.empty();
        if (asked != sections.end()) state.section = (int)(asked - sections.begin());
    }
    visit = app.visit;
    if (DrawSettingsPage(state, {Catalog()[(size_t)index].title, "Settings"}, sections,
                         app.games[(size_t)index]->settings.get(), app.art.games[(size_t)index].backdrop))
        app.OpenGamePage(index);
}

} // namespace cvf::hub

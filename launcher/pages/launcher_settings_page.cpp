// The launcher's own settings, its updates, and what it is.
#include "pages/pages.h"
#include "pages/settings_page.h"

#include "app/window.h"
#include "dash/sounds.h"
#include "updates/install_release.h"
#include "updates/releases.h"

namespace cvf::hub {

using dash::Rows;

static void FollowSounds(App&, bool on) { SetUiSoundsEnabled(on); }

// Compares with the window first, so a setting that already matches its state leaves the window
// alone.
static void FollowFullscreen(App& app, bool on) {
    if (IsWindowFullscreen(app.window) != on) SetWindowFullscreen(app.window, on);
}

static void DrawGeneral(App& app, Rows& rows) {
    // A switch that leaves out `follow` and `needs_releases` gets null and false: it is only
    // stored, and is always listed. The launcher update row has to spell out its nullptr to reach
    // the last field.
    static const struct {
        const char *label, *help, *key;
        void (*follow)(App&, bool) = nullptr; // at once, after a change
        bool needs_releases = false;
    } switches[] = {
        {"Install game updates by themselves",
         "New versions of the games download and install when the launcher starts.", "auto_update"},
        {"Install launcher updates by themselves",
         "A new version of this launcher downloads when it starts, then it restarts into it.", "update_check",
         nullptr, true},
        {"Interface sounds", "Soft sounds as you move around the launcher.", "ui_sounds", FollowSounds},
        {"Fullscreen", "The launcher fills the screen. F11 switches at any time.", "fullscreen",
         FollowFullscreen},
    };
    for (const auto& each : switches) {
        if (each.needs_releases && app.updater.repo.empty()) continue;
        // The new value is read back from app.settings, the same store that DrawLauncherSettings
        // gives to the rows. The default `true` stands in both calls and must stay the same in
        // both, or a key that isn't stored would be shown one way and followed another.
        if (rows.ToggleSetting(each.label, each.help, each.key, true) && each.follow)
            each.follow(app, app.settings->GetBool(each.key, true));
    }
}

// What can be done next: install what a check has found, start what was installed, or look again.
static void DrawUpdateStep(App& app, Rows& rows) {
    // The order of the branches matters. A running task shows only its progress, so no second one
    // can be started from here. `installed` is asked before UpdateAvailable(), so that a finished
    // install offers the restart and not the same install again.
    UpdatesState& updates = app.updates;
    if (updates.task.state == Running) {
        rows.Progress(updates.task.Status(), updates.task.Progress());
    } else if (updates.installed) {
        if (rows.Link("Restart now", "Starts the new version of the launcher.", "")) app.Restart();
    } else if (updates.UpdateAvailable()) {
        // The release is dereferenced without a test of its own, so this branch relies on
        // UpdateAvailable() being true only when a release was found.
        const bool chosen = rows.Link(
            "Install version " + updates.check.release->version,
            "Downloads the new launcher and puts it in place. Your games, saves and settings stay as they are.",
            "");
        if (chosen) InstallFoundRelease(updates, ReleaseInstaller(app.updater));
    } else if (rows.Link("Check for updates", "Looks for a new version of the launcher now.", "")) {
        StartUpdateCheck(updates, app.updater, "stable", false);
    }
}

static void DrawUpdates(App& app, Rows& rows) {
    rows.Info("Version", Hub().version);
    // Without a repository the page ends here, and DrawUpdateStep is never reached with nothing to
    // ask.
    if (app.updater.repo.empty()) return rows.Note("Updates are off in this build.", true);
    DrawUpdateStep(app, rows);
    if (!app.updates.status.empty()) rows.Note(app.updates.status, true);
}

static void DrawAbout(Rows& rows) {
    if (!Hub().description.empty()) rows.Note(Hub().description, true);
    rows.Info("Version", Hub().version);
    if (!Hub().art_base_url.empty()) rows.Info("Game art", "SteamGridDB");
    if (rows.Link("Open the launcher folder", "Where the games, backups and cached art are kept.", ""))
        ShowFolder(DataRoot());
}

void DrawLauncherSettings(App& app) {
    // The state outlives a visit, so the section chosen last is still chosen on return. A new
    // visit number only takes the focus out of the rows, back to the list of sections.
    static PageState state;
    static int visit = -1;
    if (visit != app.visit) state.in_rows = false;
    visit = app.visit;
    // The lambdas hold `app` by reference, which is fine as the vector lives no longer than this
    // call. DrawAbout needs no app and goes in as it is.
    const std::vector<Section> sections = {
        {"General", [&app](Rows& rows) { DrawGeneral(app, rows); }},
        {"Updates", [&app](Rows& rows) { DrawUpdates(app, rows); }},
        {"About", DrawAbout},
    };
    if (DrawSettingsPage(state, {"Home", "Settings"}, sections, app.settings.get(),
                         app.art.games[0].backdrop))
        app.GoHome(-1);
}

} // namespace cvf::hub

#include "other_launchers/game_screen/updates_rows.h"

#include "updates/install_release.h"
#include "updates/releases.h"
#include "updates/restart.h"
#include "updates/versions.h"
#include "work/desktop.h"

#include <cfloat>
#include <fmt/format.h>

namespace cvf {

static const ImVec2 full_width = {-FLT_MIN, 0};

static void TakeOutcomes(UpdatesState& state, const UpdaterConfig& config) {
    TakeUpdateOutcome(state);
    std::string failure;
    if (!state.files_task.TakeResult(&failure)) return;
    if (!failure.empty()) config.Log("files check: " + failure);
    if (state.files_check.repaired && state.status.empty()) state.status = state.files_check.message;
}

static std::string ChooseChannel(Ui& ui, UpdatesState& state, const UpdaterConfig& config,
                                 const UpdatesRowOptions& options) {
    if (!options.channel_key || !ui.Store()) return "stable";
    if (!config.beta_repo.empty()) {
        ImGui::BeginDisabled(state.task.state == Running || state.installed);
        const bool changed = ui.ChoiceSetting(
            "Update channel",
            "Beta versions are test builds of what is coming next: they can have bugs. Changing channel looks for that channel's newest version; nothing is installed until you press Install.",
            options.channel_key, options.channel_default, {{"stable", "Stable"}, {"beta", "Beta"}}, 4);
        ImGui::EndDisabled();
        if (changed)
            StartUpdateCheck(state, config, ui.Store()->Get(options.channel_key, options.channel_default),
                             true);
    }
    return ui.Store()->Get(options.channel_key, options.channel_default);
}

// Files that are being installed can't be left half way.
static void ShowTask(const Ui& ui, Task& task, bool may_stop) {
    const std::string status = task.Status();
    const float fraction = task.Progress();
    may_stop = may_stop && status != "Installing the files";
    const float room = may_stop ? 120 * ui.scale + ImGui::GetStyle().ItemSpacing.x : FLT_MIN;
    const std::string text = fraction < 0 ? status : fmt::format("{} {:.0f}%", status, fraction * 100);
    ImGui::ProgressBar(fraction < 0 ? -(float)ImGui::GetTime() : fraction, {-room, 0}, text.c_str());
    if (!may_stop) return;
    ImGui::SameLine();
    ImGui::BeginDisabled(task.cancel);
    if (ImGui::Button("Cancel##update", full_width)) task.cancel = true;
    ImGui::EndDisabled();
}

static void OfferRelease(Ui& ui, UpdatesState& state, const UpdaterConfig& config) {
    const Release release = *state.check.release;
    if (ui.AccentButton("Install version " + release.version, full_width))
        InstallFoundRelease(state, ReleaseInstaller(config));
    const bool has_page = release.page_url.starts_with("https://") || release.page_url.starts_with("http://");
    if (has_page && ImGui::Button("What's new", full_width)) OpenUrl(release.page_url);
}

static void Restart(const Ui& ui, UpdatesState& state) {
    ui.SaveSettings();
    if (RestartInstalled(state, {.install = {}, .restart = RestartSelf})) ui.Quit();
}

static void ShowStep(Ui& ui, UpdatesState& state, const UpdaterConfig& config,
                     const UpdatesRowOptions& options, const std::string& channel) {
    if (state.task.state == Running)
        ShowTask(ui, state.task, true);
    else if (state.files_task.state == Running)
        ShowTask(ui, state.files_task, false);
    else if (state.UpdateAvailable())
        OfferRelease(ui, state, config);
    else if (!state.installed && ImGui::Button("Check for updates", full_width))
        StartUpdateCheck(state, config, channel, false);
    else if (state.installed && ui.AccentButton("Restart now", full_width))
        options.restart ? options.restart() : Restart(ui, state);
}

void UpdatesRows(Ui& ui, UpdatesState& state, const UpdaterConfig& config, const UpdatesRowOptions& options) {
    TakeOutcomes(state, config);
    ui.TextRow("Version",
               config.current_version + (IsPrereleaseVersion(config.current_version) ? "  (beta)" : ""));
    const std::string channel = ChooseChannel(ui, state, config, options);
    if (options.startup_key)
        ui.ToggleSetting(
            "Check at startup",
            "Looks for a new version each time the launcher opens. Nothing is installed without asking.",
            options.startup_key, true, "Off", "On");
    ui.Label(
        "Updates",
        "Downloads the new version from GitHub, checks it and replaces the port's own files. Your installed game, saves and settings stay as they are.");
    ShowStep(ui, state, config, options, channel);
    if (!state.status.empty()) ui.Note(state.status);
}

} // namespace cvf

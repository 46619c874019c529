#include "updates/self_update.h"

#include <utility>

namespace cvf {

static const char* const last_version_key = "self_updated_to";

bool UpdatesState::UpdateAvailable() const {
    return task.state != Running && !installing && !installed && check.release;
}

void TakeUpdateOutcome(UpdatesState& state) {
    std::string text;
    const int ended = state.task.TakeResult(&text);
    if (!ended) return;
    if (text.empty()) text = "Cancelled.";
    if (std::exchange(state.checking, false)) state.status = ended == Done ? state.check.message : text;
    if (!std::exchange(state.installing, false)) return;
    state.installed = ended == Done && state.install.ok;
    state.status = state.installed ? state.install.message : text;
    if (state.installed) state.check.release.reset();
}

void InstallFoundRelease(UpdatesState& state, const InstallBody& install) {
    const Release release = *state.check.release;
    state.status.clear();
    state.installing =
        state.task.Start("Downloading version " + release.version, [&state, install, release](Task& task) {
            return install(task, release, &state.install);
        });
}

bool RestartInstalled(UpdatesState& state, const UpdateActions& actions) {
    if (actions.restart()) return true;
    state.restart_refused = true;
    state.status = "Could not restart by itself. Close the launcher and start it again.";
    return false;
}

static void InstallOnce(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings) {
    const std::string& version = state.check.release->version;
    if (settings.Get(last_version_key, "") == version) return;
    settings.Set(last_version_key, version);
    if (settings.Save()) InstallFoundRelease(state, actions.install); // else it could come at every start
}

bool PollSelfUpdate(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings, bool busy) {
    TakeUpdateOutcome(state);
    if (!actions.install || !settings.GetBool("update_check", true)) return false;
    if (state.UpdateAvailable()) InstallOnce(state, actions, settings);
    const bool waits = !state.installed || state.restart_refused || busy;
    return !waits && RestartInstalled(state, actions);
}

} // namespace cvf

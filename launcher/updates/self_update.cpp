#include "updates/self_update.h"

#include <utility>

namespace cvf {

static const char* const last_version_key = "self_updated_to";

bool UpdatesState::UpdateAvailable() const {
    return task.state != Running && !installing && !installed && check.release;
}

static void TakeOutcome(UpdatesState& state) {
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

static void StartInstall(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings) {
    const Release release = *state.check.release;
    settings.Set(last_version_key, release.version);
    if (!settings.Save()) return; // else it could come again at every start
    state.status.clear();
    state.installing = state.task.Start("Downloading version " + release.version,
                                        [&state, install = actions.install, release](Task& task) {
                                            return install(task, release, &state.install);
                                        });
}

bool PollSelfUpdate(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings, bool busy) {
    TakeOutcome(state);
    if (!actions.install || !settings.GetBool("update_check", true)) return false;
    if (state.UpdateAvailable() && settings.Get(last_version_key, "") != state.check.release->version)
        StartInstall(state, actions, settings);
    if (!state.installed || state.restart_refused || busy) return false;
    if (actions.restart()) return true;
    state.restart_refused = true;
    state.status = "Could not restart by itself. Close the launcher and start it again.";
    return false;
}

} // namespace cvf

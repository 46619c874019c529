#include "updates/self_update.h"

#include <gnu/libc-version.h>
#include <utility>

namespace cvf {

static const char* const last_version_key = "self_updated_to";
static const char* const refused_key = "needs_newer_system";

// With the system's own: a newer system may start it.
static std::string RefusalOf(const std::string& version) { return version + " on " + gnu_get_libc_version(); }

std::string NewerSystemText(const std::string& version) {
    return "Version " + version +
           " needs a newer system than this one, so you stay on the version that you have.";
}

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
    if (state.install.needs_newer_system && state.check.release)
        state.refused_version = state.check.release->version;
    if (!state.installed) return;
    state.installed_version = state.check.release ? state.check.release->version : "";
    state.check.release.reset();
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

void NoteArrival(SettingsStore& settings, const std::string& version) {
    if (settings.Get(last_version_key, "") != version) return;
    settings.Set(last_version_key, "");
    settings.Save();
}

// One try a run: what broke off comes again at the next start.
static void InstallOnce(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings) {
    const std::string& version = state.check.release->version;
    if (state.tried || settings.Get(last_version_key, "") == version) return;
    state.tried = true;
    if (settings.Get(refused_key, "") == RefusalOf(version))
        state.status = NewerSystemText(version);
    else
        InstallFoundRelease(state, actions.install);
}

static void NoteRefusal(UpdatesState& state, SettingsStore& settings) {
    if (state.refused_version.empty()) return;
    settings.Set(refused_key, RefusalOf(std::exchange(state.refused_version, "")));
    settings.Save();
}

// The version is noted first: if the new launcher is none, it would install and restart for ever.
static bool RestartOnce(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings) {
    settings.Set(last_version_key, state.installed_version);
    if (settings.Save()) return RestartInstalled(state, actions);
    state.restart_refused = true;
    return false;
}

bool PollSelfUpdate(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings, bool busy) {
    TakeUpdateOutcome(state);
    NoteRefusal(state, settings);
    if (!actions.install || !settings.GetBool("update_check", true)) return false;
    if (state.UpdateAvailable()) InstallOnce(state, actions, settings);
    const bool waits = !state.installed || state.restart_refused || busy;
    return !waits && RestartOnce(state, actions, settings);
}

} // namespace cvf

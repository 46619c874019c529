// The launcher's own update: what a check has found is installed by itself once, and the launcher
// starts anew when nothing would be cut off by that. How releases are found, installed and started is
// brought from outside.
#pragma once

#include "settings/settings_store.h"
#include "work/task.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace cvf {

struct Release {
    std::string version; // its tag without the prefix
    std::string channel; // "stable" or "beta"
    std::string page_url;
    std::string asset_url;
    std::string asset_name;
    uint64_t asset_size = 0; // 0: unknown
    std::string sums_url;    // of its list of digests
};

struct UpdateCheckResult {
    std::optional<Release> release; // newer than this launcher
    std::string message;
};

struct InstallResult {
    bool ok = false;
    std::string message;
    uint32_t installed = 0; // files
    uint32_t retired = 0;
    bool needs_newer_system = false; // so it wasn't installed
};

struct FilesCheckResult {
    bool repaired = false;
    std::string message;
    uint32_t installed = 0; // files put back
    uint32_t retired = 0;
};

struct UpdatesState {
    UpdateCheckResult check; // written by the task until it has ended, as is `install`
    InstallResult install;
    std::string status; // for the settings page
    bool checking = false;
    bool installing = false;
    bool installed = false; // counts from the next start on
    std::string installed_version;
    std::string refused_version; // needs a newer system; until the settings have it
    bool tried = false;          // without being asked
    bool restart_refused = false;
    Task task;

    FilesCheckResult files_check;
    Task files_task;

    bool UpdateAvailable() const;
};

using InstallBody = std::function<std::string(Task&, const Release&, InstallResult*)>; // a task's

struct UpdateActions {
    InstallBody install;
    std::function<bool()> restart; // starts the new launcher; this one then ends
};

std::string NewerSystemText(const std::string& version); // that needs one

void InstallFoundRelease(UpdatesState& state, const InstallBody& install); // after a check has found one
bool RestartInstalled(UpdatesState& state, const UpdateActions& actions);  // false: the status says so

void TakeUpdateOutcome(UpdatesState& state); // of a check or an install that has ended

// At the launcher's start: once it is the version that it restarted into, another copy of the launcher may
// update to that one, too.
void NoteArrival(SettingsStore& settings, const std::string& version);

// Takes the outcome of a check or an install, and starts what comes next. With `busy`, a restart waits. True
// when the new launcher has been started. The settings hold the player's choice "update_check", the last
// version that the launcher has restarted into by itself, as one that doesn't arrive isn't tried for ever,
// and the one that this system is too old for, which isn't downloaded again.
bool PollSelfUpdate(UpdatesState& state, const UpdateActions& actions, SettingsStore& settings, bool busy);

} // namespace cvf

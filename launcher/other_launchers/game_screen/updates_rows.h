// The rows about updates on a game's own screen: version, channel, and the one step that can be taken next.
#pragma once

#include "other_launchers/game_screen/ui.h"
#include "updates/self_update.h"
#include "updates/updater_config.h"

#include <functional>

namespace cvf {

struct UpdatesRowOptions {
    const char* channel_key = nullptr; // of the settings; null: always "stable"
    const char* startup_key =
        nullptr; // whether the launcher looks for updates when it starts; null: no such row
    const char* channel_default = "stable";
    std::function<void()> restart; // empty: settings are saved, the new version starts, the screen closes
};

// Once a frame, among the rows of a page. Takes the outcomes of the state's tasks, too.
void UpdatesRows(Ui& ui, UpdatesState& state, const UpdaterConfig& config, const UpdatesRowOptions& options);

} // namespace cvf

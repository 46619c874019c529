// Ports draw in one of their own heights, enlarged by a whole number.
#pragma once

#include "settings/settings_store.h"
#include "work/hub.h"

namespace cvf::hub {

// Stores the window's size and the mode that suits it best. A height of 0 means that of the desktop, in
// lines. `only_if_unset` keeps a mode that is there, and takes a stored window's size.
bool WriteDefaultVideoMode(const GameInfo& game, SettingsStore& store, int width, int height,
                           bool only_if_unset, int desktop_height);

} // namespace cvf::hub

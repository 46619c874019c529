// Monitors and controllers, for what the game's settings depend on.
#pragma once

#include "play/game_settings.h"

namespace cvf::hub {

ConnectedDevices FindDevices(); // interface thread only

// What the player's keyboard has on the key that a US one calls `name`; a name of no key stays as it is.
std::string KeyLabel(const std::string& name);

// What the game program reads when it starts, for the devices that are there now.
bool WriteSettings(const GameInfo& game, SettingsStore& store);

} // namespace cvf::hub

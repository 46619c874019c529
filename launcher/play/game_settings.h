// What the player chose for a game, turned into the files that the game program reads when it starts. Asks no
// window system: what is connected is handed in.
#pragma once

#include "settings/settings_store.h"
#include "work/hub.h"

#include <string>
#include <vector>

namespace cvf::hub {

struct ConnectedDevices {
    std::vector<int> screen_heights;      // in lines, by monitor
    std::vector<std::string> controllers; // their names
};

std::string OptionKey(const GameOption& option); // of a mod's option in the game's store
std::string OptionValue(const GameOption& option, SettingsStore& store); // one that the mod knows
bool WidescreenOn(const GameInfo& game, SettingsStore& store);

// The value of one of player_settings (config/user_settings.h); what the setting doesn't know gives its first
// one.
std::string Chosen(SettingsStore& store, std::string_view setting);

int KeyboardPlayer(SettingsStore& store, const ConnectedDevices& devices); // 1 or 2: whose keys play
int OutputHeight(SettingsStore& store, const ConnectedDevices& devices);   // of the picture, in lines
int InternalHeight(SettingsStore& store, const ConnectedDevices& devices); // drawn, before it is scaled up

// Brings the choices into settings.toml, mods/state.toml and input.ini in the folder of the game program.
// Everything else in them stays. False when one of them couldn't be written; the game then has its old one.
bool WriteGameSettings(const GameInfo& game, SettingsStore& store, const std::string& folder,
                       const ConnectedDevices& devices);

} // namespace cvf::hub

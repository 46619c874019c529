#include "app/devices.h"

#include "play/game_process.h"
#include "play/video_mode.h"

#include <SDL.h>

namespace cvf::hub {

ConnectedDevices FindDevices() {
    ConnectedDevices found;
    for (int i = 0; i < SDL_GetNumVideoDisplays(); i++) {
        SDL_DisplayMode mode;
        found.screen_heights.push_back(SDL_GetDesktopDisplayMode(i, &mode) == 0 ? mode.h : 0);
    }
    for (int i = 0; i < SDL_NumJoysticks(); i++) {
        if (!SDL_IsGameController(i)) continue;
        const char* name = SDL_GameControllerNameForIndex(i);
        found.controllers.emplace_back(name ? name : "Controller");
    }
    return found;
}

std::string KeyLabel(const std::string& name) {
    const std::string label = SDL_GetKeyName(SDL_GetKeyFromScancode(SDL_GetScancodeFromName(name.c_str())));
    return label.empty() ? name : label;
}

bool WriteSettings(const GameInfo& game, SettingsStore& store) {
    const ConnectedDevices devices = FindDevices();
    if (game.kind == PlayStationDisc)
        return WriteGameSettings(game, store, GameStart(game, false).folder, devices);
    const int desktop = devices.screen_heights.empty() ? 0 : devices.screen_heights[0];
    return !Hub().has_video_modes || WriteDefaultVideoMode(game, store, 1920, 1080, true, desktop);
}

} // namespace cvf::hub

// The settings of a port of an Xbox 360 game. The port reads them from the file in which the
// launcher keeps them.
#pragma once

#include "pages/setting_table.h"

#include <imgui.h>

namespace cvf::hub {

const std::vector<SettingRow>& PortSettings(); // all but the achievements

// How many times finer than 720p the port draws for a screen or window of that height; 0 for an unknown mode.
int UpscaleSteps(const std::string& mode, int height);

std::string BindingKeyName(ImGuiKey key); // as the port knows it; empty for a key that can't be bound

// Rows that control the port, for its table.
std::vector<SettingRow> PortControls();

void AddPortSettings(); // once, before the launcher starts

} // namespace cvf::hub

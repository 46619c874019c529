// The settings of a PlayStation game, a line of a table each.
#pragma once

#include "dash/rows.h"
#include "work/hub.h"

#include <vector>

namespace cvf::hub {

enum class RowKind { Choice, Toggle, Slider, Controllers, ModOptions };

struct SettingRow {
    const char* section;
    RowKind kind;
    const char *label = "", *help = "", *key = "", *fallback = "";
    const char* choices = ""; // "value=label,value=label"
    int minimum = 0, maximum = 100, step = 5;
    bool (*shown)(const GameInfo& game, SettingsStore& store) = nullptr; // null: always
};

const std::vector<SettingRow>& PlayStationSettings();
void DrawSettingRows(dash::Rows& rows, const char* section, const GameInfo& game, SettingsStore& store);

} // namespace cvf::hub

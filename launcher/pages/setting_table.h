// Settings as data, a line of a table each, and how they are drawn.
#pragma once

#include "dash/rows.h"
#include "work/hub.h"

#include <string>
#include <string_view>
#include <vector>

namespace cvf::hub {

enum class RowKind { Choice, Toggle, Percent, Tenths, Heading, Drawn };

struct SettingRow {
    std::string section;
    RowKind kind;
    std::string label = {}, help = {};
    std::string key = {}; // "{}" in it stands for the hub's prefix
    std::string fallback = {};
    std::string choices = {}; // "value=label,value=label"
    int minimum = 0, maximum = 100, step = 5;
    bool (*shown)(const GameInfo& game, SettingsStore& store) = nullptr; // null: always
    std::string (*more_help)(const GameInfo& game, SettingsStore& store) = nullptr;
    void (*changed)(SettingsStore& store) = nullptr; // after the change was stored
    void (*draw)(dash::Rows& rows, const SettingRow& row, const GameInfo& game,
                 SettingsStore& store) = nullptr; // a row that is like no other
};

const std::vector<SettingRow>& PlayStationSettings();

void DrawSettingRows(dash::Rows& rows, const std::vector<SettingRow>& table, std::string_view section,
                     const GameInfo& game, SettingsStore& store);

std::string SettingKey(const SettingRow& row);
std::vector<dash::ChoiceItem> ChoiceItems(std::string_view choices);

} // namespace cvf::hub

/*
 * Draws tables of settings: DrawSettingRows picks the rows of one section that are to be shown,
 * and DrawRow turns each into the matching control, which reads and stores the value itself.
 * ChoiceItems and SettingKey turn the text forms of a table into what the controls take.
 */
#include "pages/setting_table.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace cvf::hub {

std::vector<dash::ChoiceItem> ChoiceItems(std::string_view choices) {
    std::vector<dash::ChoiceItem> items;
    while (!choices.empty()) {
        const std::string_view piece = choices.substr(0, choices.find(','));
        const size_t sign = piece.find('=');
        // A piece without a sign is both value and label: "a=One,b" gives a with "One", and b with
        // "b".
        items.push_back({std::string(piece.substr(0, sign)),
                         std::string(sign == std::string_view::npos ? piece : piece.substr(sign + 1))});
        // The last piece has no comma after it, and removing more than is left would be undefined.
        choices.remove_prefix(std::min(piece.size() + 1, choices.size()));
    }
    return items;
}

// The key is a format string, so any brace in it other than "{}" would have to be doubled.
std::string SettingKey(const SettingRow& row) { return fmt::format(fmt::runtime(row.key), Hub().key_prefix); }

// True when the player has changed it.
static bool DrawRow(dash::Rows& rows, const SettingRow& row, const GameInfo& game, SettingsStore& store) {
    const std::string key = SettingKey(row),
                      help = row.help + (row.more_help ? row.more_help(game, store) : "");
    const float tenth = 0.1f;
    switch (row.kind) {
    case RowKind::Choice:
        return rows.ChoiceSetting(row.label, help, key, row.fallback, ChoiceItems(row.choices));
    case RowKind::Toggle: return rows.ToggleSetting(row.label, help, key, row.fallback == "on");
    case RowKind::Percent:
        return rows.SliderIntSetting(row.label, help, key, std::atoi(row.fallback.c_str()), row.minimum,
                                     row.maximum, row.step, "%d%%");
    case RowKind::Tenths:
        // Range and step are whole tenths, but the fallback is the value itself: a minimum of 5
        // means 0.5, while a default of one half is written "0.5".
        return rows.SliderFloatSetting(row.label, help, key, "%.1f",
                                       std::strtof(row.fallback.c_str(), nullptr), tenth * (float)row.minimum,
                                       tenth * (float)row.maximum, tenth * (float)row.step);
    case RowKind::Heading: rows.Header(row.label); return false;
    case RowKind::Drawn: row.draw(rows, row, game, store); return false;
    }
    return false;
}

void DrawSettingRows(dash::Rows& rows, const std::vector<SettingRow>& table, std::string_view section,
                     const GameInfo& game, SettingsStore& store) {
    for (const SettingRow& row : table) {
        // Asked at every draw, so a row comes and goes as soon as the setting it depends on
        // changes.
        if (row.section != section || (row.shown && !row.shown(game, store))) continue;
        // Headings and Drawn rows answer false, so `changed` is never called for them.
        if (DrawRow(rows, row, game, store) && row.changed) row.changed(store);
    }
}

} // namespace cvf::hub

/*
 * Builds the list of achievements from two TOML files: the description gives an entry for each
 * achievement, and the other file gives the numbers of those reached. LoadAchievements joins them
 * by ID, adds up counts and points, and loads an icon for each entry. The times of both files are
 * kept in the list, so that later calls can return early.
 */
#include "other_launchers/ported_settings/achievements.h"

#include "settings/file_settings.h"
#include "work/game_folders.h"
#include "work/web_cache.h"

#include <charconv>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <set>

namespace cvf::hub {

using Fields = std::map<std::string, std::string>;

// Reads the leading digits and stops at the first other character. Text that is empty or doesn't
// start with a number gives 0.
template <typename Number> static Number Read(const std::string& text) {
    Number number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// One for each "[[achievements]]".
static std::vector<Fields> ReadEntries(const Lines& lines) {
    std::vector<Fields> entries;
    std::string key, value;
    for (const std::string& line : lines)
        if (TrimText(line) == "[[achievements]]")
            entries.emplace_back();
        else if (!entries.empty() && ParseTomlLine(line, key, value))
            entries.back()[key] = value;
    return entries;
}

// The numbers of the tables "[unlocked.12]".
static std::set<uint32_t> ReadUnlocked(const Lines& lines) {
    static const std::string table = "[unlocked.";
    std::set<uint32_t> numbers;
    for (const std::string& line : lines) {
        const std::string text = TrimText(line);
        // The digit is required because any other name after the dot would read as number 0.
        const bool numbered = text.starts_with(table) && text.size() > table.size() &&
                              text[table.size()] >= '0' && text[table.size()] <= '9';
        // The closing bracket may stay: "12]" reads as 12.
        if (numbered) numbers.insert(Read<uint32_t>(text.substr(table.size())));
    }
    return numbers;
}

// An empty reference stands for a missing or unreadable picture, so the caller can still add one
// icon per entry.
static TextureRef LoadIcon(const std::filesystem::path& folder, const std::string& path) {
    Picture picture;
    if (path.empty() || !ReadPicture((folder / path).string(), &picture)) return {};
    return CreateTexture(picture.width, picture.height, picture.rgba.data());
}

void LoadAchievements(const GameInfo& game, AchievementList& list) {
    const std::string folder = GameFilesDir(game) + "/achievements",
                      described = folder + "/achievements.toml";
    const std::string reached = fmt::format("{}/achievements/{:08X}.toml", UserDataDir(game), game.title_id);
    // With an error code, a missing file gives a fixed lowest time instead of an exception, so its
    // later appearance counts as a change.
    std::error_code missing;
    const std::array written = {std::filesystem::last_write_time(described, missing),
                                std::filesystem::last_write_time(reached, missing)};
    if (list.present && list.written == written) return;
    // The textures must go before the list is reset, which drops the only references held here.
    for (TextureRef& icon : list.icons)
        if (icon.texture) DestroyTexture(icon);
    list = {};
    // Taken before the files are read, so a change during reading is noticed at the next call.
    list.written = written;
    if (!std::filesystem::is_regular_file(described, missing)) return;
    const auto lines = ReadLines(described);
    list.present = lines.has_value();
    const std::set<uint32_t> unlocked = ReadUnlocked(ReadLines(reached).value_or(Lines()));
    // Not const, because looking up an absent key adds it with an empty text.
    for (Fields& fields : ReadEntries(lines.value_or(Lines()))) {
        const bool reached_it = unlocked.contains(Read<uint32_t>(fields["id"]));
        const int points = Read<int>(fields["gamerscore"]);
        list.entries.push_back(
            {fields["label"], fields["description"], fields["unachieved_description"], points, reached_it});
        list.icons.push_back(LoadIcon(folder, fields["icon_path"]));
        list.total_points += points;
        list.unlocked_count += reached_it;
        if (reached_it) list.unlocked_points += points;
    }
}

} // namespace cvf::hub

// Where Steam keeps its data, and which of its accounts is the player's.
#include "steam/steam.h"
#include "steam/steam_files.h"
#include "steam/text_vdf.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <tuple>

namespace cvf::hub {

namespace fs = std::filesystem;

static const char* const roots[] = {".steam/steam", ".local/share/Steam",
                                    ".var/app/com.valvesoftware.Steam/.local/share/Steam",
                                    "snap/steam/common/.local/share/Steam"};
static const uint64_t first_account = 76561197960265728; // identifiers of persons count from here

static bool IsNumber(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

// A number that is too large counts as the largest.
static uint64_t Number(std::string_view text) {
    uint64_t number = 0;
    const auto end = std::from_chars(text.data(), text.data() + text.size(), number);
    return end.ec == std::errc::result_out_of_range ? UINT64_MAX : number;
}

static std::vector<std::string> UserFolders(const fs::path& userdata) {
    std::vector<std::string> users;
    std::error_code error, ignored;
    // The check for a folder reports into `ignored`, because a failure left in `error` would end
    // the walk before the remaining entries.
    for (fs::directory_iterator entry(userdata, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = entry->path().filename();
        if (IsNumber(name) && name != "0" && entry->is_directory(ignored)) users.push_back(name);
    }
    return users;
}

// The account among `users` that signed in last; empty when the file tells of none.
static std::string LatestUser(const std::string& file, const std::vector<std::string>& users) {
    std::vector<TextToken> tokens;
    if (!SplitTextVdf(file, tokens)) return {};
    std::string latest;
    std::tuple<bool, uint64_t> latest_rank;
    // Looks at the tokens of every depth, so the names of the surrounding blocks don't matter. An
    // account is recognised by 17 digits directly before an opening brace.
    for (size_t i = 0; i + 1 < tokens.size(); i++) {
        const std::string_view identifier = tokens[i].text;
        if (identifier.size() != 17 || !IsNumber(identifier) || tokens[i + 1].kind != VdfToken::Open)
            continue;
        // The folder's name is the distance from the base: 76561197960265828 becomes "100". Only
        // accounts that have such a folder are considered.
        const std::string user = std::to_string(Number(identifier) - first_account);
        if (std::find(users.begin(), users.end(), user) == users.end()) continue;
        const auto text = [&](const char* key) {
            const size_t value = FindTextValue(tokens, i + 2, key, VdfToken::Text);
            return value ? tokens[value].text : std::string_view();
        };
        // The flag is compared before the time, so an account with MostRecent "1" and Timestamp
        // "5" beats one with "0" and "900". A missing time counts as 0.
        const std::tuple rank = {text("MostRecent") == "1", Number(text("Timestamp"))};
        // The test for an empty `latest` lets the first account in even when its rank is (false,
        // 0), which equals the starting value. On a tie the earlier account stays.
        if (!latest.empty() && rank <= latest_rank) continue;
        latest = user;
        latest_rank = rank;
    }
    return latest;
}

// The first candidate with a userdata folder decides: if that one holds no accounts, the later
// ones aren't tried. When the sign-in file is missing or names none of the folders, all of the
// accounts are kept, and the shortcut is then looked for and written in each.
std::optional<SteamInstall> FindSteamUser() {
    const char* home = std::getenv("HOME");
    if (!home) return {};
    std::error_code ignored;
    for (const char* candidate : roots) {
        const fs::path root = fs::path(home) / candidate;
        if (!fs::is_directory(root / "userdata", ignored)) continue;
        std::vector<std::string> users = UserFolders(root / "userdata");
        if (users.empty()) return {};
        std::string file;
        ReadSteamFile(root / "config/loginusers.vdf", file);
        const std::string latest = LatestUser(file, users);
        if (!latest.empty()) users = {latest};
        return SteamInstall{root, users};
    }
    return {};
}

} // namespace cvf::hub

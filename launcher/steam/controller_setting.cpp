// The file with the setting belongs to Steam and holds much else, so the few characters are spliced into it.
#include "steam/steam_files.h"
#include "steam/text_vdf.h"

#include <fmt/format.h>

namespace cvf::hub {

static const char setting[] = "UseSteamControllerConfig";

// The new lines stand right before the line of the brace that closes their block.
static void InsertLines(std::string& file, size_t brace, std::string lines) {
    // A file that has Windows line ends anywhere gets them in the new lines too.
    const bool windows = file.find("\r\n") != std::string::npos;
    // With no newline before the brace, rfind answers npos and the + 1 wraps it to 0. A brace on
    // the file's first line therefore never counts as having a line of its own, and the text goes
    // directly before it after a line break.
    const size_t line = brace == 0 ? 0 : file.rfind('\n', brace - 1) + 1;
    const bool own_line = line > 0 && file.find_first_not_of(" \t\r", line) == brace;
    if (!own_line) lines.insert(0, "\n");
    // The search goes on two characters further because "\n" has just become "\r\n"; a smaller
    // step would find the same newline again and never end.
    if (windows)
        for (size_t at = 0; (at = lines.find('\n', at)) != std::string::npos; at += 2)
            lines.replace(at, 1, "\r\n");
    file.insert(own_line ? line : brace, lines);
}

// Walks down from the store to the apps, the app and the setting, and inserts whatever is missing
// from the first gap on. Each path makes a single edit, since the tokens' offsets and texts belong
// to the file as it was split. False means that nothing was changed, so the caller writes neither
// backup nor file.
static bool Edit(std::string& file, uint32_t id) {
    std::vector<TextToken> tokens;
    if (!SplitTextVdf(file, tokens)) return false;
    const size_t store = FindTextValue(tokens, 0, "UserLocalConfigStore", VdfToken::Open);
    if (!store) return false;
    const auto insert = [&](size_t block, const std::string& lines) {
        InsertLines(file, tokens[tokens[block].partner].start, lines);
        return true;
    };
    const std::string line = fmt::format("\t\t\t\"{}\"\t\t\"0\"\n", setting);
    const std::string app_block = fmt::format("\t\t\"{}\"\n\t\t{{\n{}\t\t}}\n", id, line);
    const size_t apps = FindTextValue(tokens, store + 1, "apps", VdfToken::Open);
    if (!apps) return insert(store, "\t\"apps\"\n\t{\n" + app_block + "\t}\n");
    const size_t app = FindTextValue(tokens, apps + 1, std::to_string(id), VdfToken::Open);
    if (!app) return insert(apps, app_block);
    const size_t value = FindTextValue(tokens, app + 1, setting, VdfToken::Text);
    if (!value) return insert(app, line);
    if (tokens[value].text == "0") return false;
    file.replace(tokens[value].start, tokens[value].end - tokens[value].start, "\"0\"");
    return true;
}

void DisableSteamInput(const std::filesystem::path& config, uint32_t id) {
    const std::filesystem::path path = config / "localconfig.vdf";
    std::string file;
    if (ReadSteamFile(path, file) != SteamFile::Read || !Edit(file, id)) return;
    BackUpSteamFile(path);
    WriteSteamFile(path, file);
}

} // namespace cvf::hub

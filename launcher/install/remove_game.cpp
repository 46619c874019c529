#include "install/remove_game.h"

#include "install/install_lock.h"
#include "work/files.h"
#include "work/game_folders.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

namespace cvf::hub {

namespace fs = std::filesystem;

static bool RemoveWhole(const fs::path& entry) {
    std::error_code error;
    fs::remove_all(entry, error);
    return !error;
}

// All in a folder but the kept entries, and the folder itself if nothing is left. False when something
// can't be removed.
static bool RemoveAllBut(const fs::path& folder, const std::set<std::string>& kept,
                         bool (*remove)(const fs::path& entry) = RemoveWhole) {
    std::error_code error;
    std::vector<fs::path> entries;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (!kept.contains(entry->path().filename().string())) entries.push_back(entry->path());
    bool removed = !error;
    for (const fs::path& entry : entries) removed = remove(entry) && removed;
    fs::remove(folder, error);
    return removed;
}

// Memory cards, under whatever name, save states with their pictures, and the options set in the game.
static bool IsSave(const fs::path& file) {
    static const std::set<std::string> endings = {".mcd", ".pst", ".thumb", ".options"};
    constexpr long long memory_card_bytes = 131072;
    return endings.contains(file.extension().string()) || FileSize(file) == memory_card_bytes;
}

// A game that was started without the launcher has its saves beside itself, or in a folder there that its
// player has named.
static bool RemoveAllButSaves(const fs::path& entry) {
    std::error_code error;
    if (fs::is_directory(fs::symlink_status(entry, error))) return RemoveAllBut(entry, {}, RemoveAllButSaves);
    return IsSave(entry) || RemoveWhole(entry);
}

// One for each disc, also for those that only another version of this launcher plays. Beside them lies the
// installed disc, perhaps with a copy that was cut off: game.part.
static std::vector<fs::path> ProgramFolders(const GameInfo& game) {
    const fs::path disc = fs::path(GameFilesDir(game)).filename();
    std::vector<fs::path> folders;
    std::error_code error, unknown;
    for (fs::directory_iterator entry(GameDir(game), error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().stem() != disc && fs::is_directory(entry->symlink_status(unknown)))
            folders.push_back(entry->path());
    return folders;
}

bool HasInstalledFiles(const GameInfo& game) {
    const auto has_program = [&game](const DiscVariant& variant) {
        return FileSize(VariantExePath(game, variant)) >= 0;
    };
    std::error_code error;
    const bool files =
        fs::is_directory(GameFilesDir(game), error) && !fs::is_empty(GameFilesDir(game), error);
    return files || std::ranges::any_of(game.variants, has_program);
}

std::string RemoveInstalledGame(const GameInfo& game) {
    std::error_code error;
    if (!fs::exists(GameDir(game), error)) return "";
    const InstallLock lock(GameFilesDir(game));
    if (lock.HeldByAnother()) return another_launcher_installs;
    RemoveFile(GameFilesDir(game) + "/disc.txt"); // first: half a game never counts as installed
    bool removed = true;
    std::set<std::string> with_saves;
    for (const fs::path& folder : ProgramFolders(game)) {
        removed = RemoveAllBut(folder, {"saves"}, RemoveAllButSaves) && removed;
        with_saves.insert(folder.filename().string());
    }
    removed = RemoveAllBut(GameDir(game), with_saves) && removed;
    return removed ? "" : "Some files could not be removed (is the game running?).";
}

} // namespace cvf::hub

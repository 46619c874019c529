#include "other_launchers/ported_sources/port_sources.h"

#include "install/game_jobs.h"
#include "other_launchers/ported_games/package_finder.h"
#include "other_launchers/ported_games/port_install.h"
#include "pages/game_sources.h"

#include <filesystem>
#include <fmt/format.h>

namespace cvf::hub {

template <GameKind kind> static PackageFinder& Finder() {
    static PackageFinder finder(kind);
    return finder;
}

template <GameKind kind> static bool Searches(App&) { return Finder<kind>().IsRunning(); }
template <GameKind kind> static void SearchAgain(App&) { Finder<kind>().Rescan(); }

static std::string ExplainDisc(const GameInfo& game) {
    return "This recompilation plays the original Xbox 360 game, so it needs a disc image (.iso) that you made from your own " +
           std::string(game.title) +
           " disc. The game's files are copied from it. Nothing from the game comes with the launcher.";
}

static std::string ExplainPackage(const GameInfo& game) {
    return "This recompilation plays the original Xbox 360 game, so it needs your own copy of " +
           std::string(game.title) +
           ": its Xbox Live Arcade package, copied from your console. The game's files are copied from it. Nothing from the game comes with the launcher.";
}

static std::string DiscChooserTitle(const GameInfo& game) {
    return "Choose your " + std::string(game.title) + " disc image";
}

static std::string PackageChooserTitle(const GameInfo& game) {
    return "Choose your " + std::string(game.title) + " package (in its 000D0000 folder)";
}

static SupportedCard Card(const GameInfo& game) {
    const bool package = game.kind == Xbox360Package;
    const std::string title_id = fmt::format("{:08X}", game.title_id);
    SupportedCard card;
    card.title = package ? "Supported package" : "Supported disc";
    card.note =
        package
            ? "Copy the package from your own console or its storage: it is the one file in Content\\0000000000000000\\" +
                  title_id + "\\000D0000. A folder it was extracted to works too."
            : "Make the image (.iso) from your own disc. Other versions and regions will not work; another good dump of this disc does, as only the title ID is checked.";
    card.rows = {{"Game", game.title}};
    const auto add_known = [&](const char* label, const std::string& value, const char* more) {
        if (!value.empty()) card.rows.push_back({label, value + more});
    };
    add_known("Made by", Hub().developer_year, "");
    add_known("Console", Hub().platform, package ? " (Xbox Live Arcade)" : "");
    add_known("Region", Hub().region_text, "");
    const SupportedCard::Row tested[] = {
        {"Title ID", title_id},
        {"Media ID", game.media_id},
        {package ? "Game version" : "Disc version", game.source_version},
        {package ? "Tested package" : "Tested image", game.source_file},
        {package ? "Package size" : "Image size", game.source_size},
        {"SHA1", game.source_sha1},
        {"MD5", game.source_md5},
        {"CRC32", game.source_crc32},
        {"Installed size", game.size_text},
    };
    card.rows.insert(card.rows.end(), std::begin(tested), std::end(tested));
    return card;
}

static std::vector<FoundCopy> FoundDiscs(App&, const GameInfo& game) {
    PackageFinder& finder = Finder<Xbox360Disc>();
    finder.Start();
    std::vector<FoundCopy> copies;
    for (const FoundPackage& disc : finder.Results(game.title_id))
        copies.push_back({std::filesystem::path(disc.path).filename().string(), disc.path, disc.size});
    return copies;
}

static std::vector<FoundCopy> FoundPackages(App&, const GameInfo& game) {
    PackageFinder& finder = Finder<Xbox360Package>();
    finder.Start();
    std::vector<FoundCopy> copies;
    for (const FoundPackage& found : finder.Results(game.title_id))
        if (found.is_folder)
            copies.push_back({"Extracted " + std::string(game.title), found.path, -1});
        else
            copies.push_back({std::string(game.title) + " package", found.path, found.size});
    return copies;
}

static const GameSources discs = {
    {"Choose disc image", "Pick the .iso file, or drop it on this window.",
     "Choose your disc image in the file window that opened.", "Looking for your disc image on this PC...",
     "No disc image of this game was found on this PC. Choose it yourself below.",
     "Looks through this PC for disc images again."},
    {"Xbox 360 disc images", "*.iso"},
    ExplainDisc,
    DiscChooserTitle,
    Card,
    FoundDiscs,
    Searches<Xbox360Disc>,
    SearchAgain<Xbox360Disc>,
};

static const GameSources packages = {
    {"Choose package file", "The file in the 000D0000 folder. You can also drop it on this window.",
     "Choose your copy of the game in the file window that opened.", "Looking for your copy on this PC...",
     "Your copy of this game was not found on this PC. Choose it yourself below.",
     "Looks through this PC for your copy again."},
    {"Xbox 360 game packages", "*"},
    ExplainPackage,
    PackageChooserTitle,
    Card,
    FoundPackages,
    Searches<Xbox360Package>,
    SearchAgain<Xbox360Package>,
};

void AddPortSources() {
    AddGameSources(Xbox360Disc, &discs);
    AddGameSources(Xbox360Package, &packages);
    install_port = InstallPort;
}

} // namespace cvf::hub

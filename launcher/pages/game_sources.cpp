#include "pages/game_sources.h"

#include <array>
#include <filesystem>

namespace cvf::hub {

static std::string Explanation(const GameInfo& game) {
    return "This recompilation plays the original PlayStation game, so it needs a disc image (.cue and .bin) that you made from your own " +
           std::string(game.title) + " disc (" + game.Regions() +
           "). It is copied into the game's folder. Nothing from the game comes with the launcher.";
}

static std::string ChooserTitle(const GameInfo& game) {
    return "Choose your " + std::string(game.title) + " disc image";
}

static SupportedCard Card(const GameInfo& game) {
    SupportedCard card = {
        game.variants.size() == 1 ? "Supported disc" : "Supported discs",
        "Make the image (.cue and .bin) from your own disc. Another good dump of a supported disc works too, as only its serial is checked.",
        {{"Game", game.title}}};
    const auto add = [&](const std::string& label, const std::string& value) {
        if (!value.empty()) card.rows.push_back({label, value});
    };
    add("Made by", Hub().developer_year);
    add("Console", Hub().platform);
    for (const DiscVariant& disc : game.variants) {
        card.rows.push_back({});
        add(disc.region + std::string(" disc"), disc.serial);
        add("Tested image", disc.cue_name);
        add("Track size", disc.size_text);
        add("SHA1", disc.sha1);
        add("CRC32", disc.crc32);
    }
    return card;
}

static std::vector<FoundCopy> Found(App& app, const GameInfo& game) {
    app.disc_finder.Start();
    std::vector<FoundCopy> copies;
    for (const FoundDisc& disc : app.disc_finder.Results(game)) {
        std::string name = std::filesystem::path(disc.path).filename().string();
        if (const DiscVariant* variant = game.FindDiscVariant(disc.serial))
            name += "  (" + std::string(variant->region) + ")";
        copies.push_back({name, disc.path, disc.size});
    }
    return copies;
}

const GameSources playstation_discs = {
    {"Choose disc image", "Pick the .cue file (with its .bin beside it), or drop it on this window.",
     "Choose your disc image in the file window that opened.", "Looking for your disc image on this PC...",
     "No disc image of this game was found on this PC. Choose it yourself below.",
     "Looks through this PC for disc images again."},
    {"PlayStation disc images", "*.cue *.bin *.iso *.img"},
    Explanation,
    ChooserTitle,
    Card,
    Found,
    [](App& app) { return app.disc_finder.IsRunning(); },
    [](App& app) { app.disc_finder.Rescan(); },
};

static std::array<const GameSources*, 3> by_kind = {};

void AddGameSources(GameKind kind, const GameSources* sources) { by_kind[(size_t)kind] = sources; }

const GameSources& SourcesOf(const GameInfo& game) {
    const GameSources* sources = by_kind[(size_t)game.kind];
    return sources ? *sources : playstation_discs;
}

} // namespace cvf::hub

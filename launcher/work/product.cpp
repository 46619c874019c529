// The data of this product: its names, its one game, and where its releases are published.
#include "work/hub.h"

#include <algorithm>

namespace cvf::hub {

// The maker's other projects, which the owner of this one names here.
const std::vector<ProjectRow>& DefaultProjectRows() {
    // Empty, so a definition starts without project rows until it sets some.
    static const std::vector<ProjectRow> rows;
    return rows;
}

// The default of a choice is a value from the left of a "=": "far" selects "Far (1.5x)". The
// switch has no choices and no value key.
static const std::vector<GameOption> game_options = {
    {"Display", "Widescreen",
     "16:9 with the wider view of the track. Menus and loading screens keep their 4:3 picture.", "pindle.pc",
     "widescreen", "", "", "true", true},
    {"Display", "Frame rate",
     "The game races at 30 FPS (25 on a Europe disc). 60 FPS (50) is smoother and plays at the same speed; it needs a faster CPU.",
     "pindle.pc", "frame-rate", "rate", "original=Original (30 FPS),60=60 FPS", "original", false},
    {"Display", "Draw distance",
     "How far ahead the track and karts are drawn. Far and Farther show more of the track ahead and at the sides, and need a little more from your PC.",
     "pindle.pc", "draw-distance", "distance", "original=Original,far=Far (1.5x),farther=Farther (2x)", "far",
     false},
};

static GameInfo Game(std::vector<DiscVariant> discs, const std::string& name) {
    // GameInfo holds only a pointer to its title, so the text must outlive this call. The next
    // call overwrites it, and a title handed out earlier does not survive that.
    static std::string title;
    title = name;
    return {
        .id = "pindle_dashmire",
        .title = title.c_str(),
        .exe_name = "Pindle_Dashmire_Recompiled.exe",
        .short_name = "PindleDashmire",
        .accent = {0.95f, 0.36f, 0.12f, 1.0f},
        .blurb = "Pindle and Dashmire on four wheels",
        .kind = PlayStationDisc,
        .art_id = 1,
        .size_text = "about 500 MB",
        .variants = std::move(discs),
        .options = game_options,
    };
}

// The order of the steps matters: the catalogue comes first, region_text is made from its discs,
// and the description from region_text.
HubInfo PindleDashmire(std::vector<DiscVariant> discs, const std::string& game,
                       const std::vector<std::string>& lacking) {
    HubInfo hub;
    hub.catalog = {Game(std::move(discs), game)};
    // Lacking "frame-rate" leaves widescreen and draw distance. Only the catalogue's copy shrinks;
    // game_options stays whole for another call.
    std::erase_if(hub.catalog[0].options, [&](const GameOption& option) {
        return std::find(lacking.begin(), lacking.end(), option.feature_id) != lacking.end();
    });
    // Asked of the catalogue, since `discs` has been moved into it.
    hub.region_text = hub.catalog[0].Regions();
    hub.product_name = game + " Dudivaredu";
    hub.id = "pindle_dashmire";
    hub.version = PROGRAM_VERSION;
    hub.tagline =
        game == "Pindle Dashmire" ? "Pindle and Dashmire, racing natively on PC" : game + ", natively on PC";
    // With discs of the USA and Europe it ends in "your own USA or Europe disc: no game data is
    // included."
    hub.description =
        game +
        " for PC, recompiled from the PlayStation game into a native program with vantrel. It plays from your own " +
        hub.region_text + " disc: no game data is included.";
    hub.platform = "PlayStation";
    hub.release_repo = RELEASE_REPOSITORY;
    hub.appimage_name = "PindleDashmireRecompiled";
    hub.short_name = "PindleDashmire";
    hub.data_dir_name = "pindle_dashmire";
    hub.key_prefix = "pdm_";
    hub.release_server_env = "PDM_RELEASE_SERVER";
    // HubInfo starts with these five set to true, so they have to be switched off here.
    hub.has_frame_rate = hub.has_upscalers = hub.has_controller = false;
    hub.has_achievement_toasts = hub.has_video_modes = false;
    hub.community_url = COMMUNITY_ADDRESS;
    return hub;
}

} // namespace cvf::hub

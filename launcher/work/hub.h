// The hub definition: all that makes this launcher the one of this product. It is set once at the start
// and only read afterwards, from any thread. Texts that are pointers live for the whole run and are never
// null unless said.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace cvf::hub {

enum GameKind : int32_t { Xbox360Disc, Xbox360Package, PlayStationDisc };

// One accepted disc. Size and digests are of the track with the tested dump's data, these as
// upper-case hexadecimal digits.
struct DiscVariant {
    const char* serial;
    const char* region; // "USA"
    const char* folder; // of the game program for this disc, in the game's folder
    const char* cue_name;
    const char* size_text;
    const char* sha1;
    const char* md5;
    const char* crc32;
};

// A mod's feature that stands among the game's settings: a switch, or a
// choice between "value=label,value=label".
struct GameOption {
    const char* section;
    const char* label;
    const char* help;
    const char* package_id;
    const char* feature_id;
    const char* value_key;
    const char* choices;
    const char* default_value; // "true" or "false" for a switch
    bool is_toggle;
};

// One row of the catalogue. What describes a tested source is for ports of the Xbox 360; discs
// have their variants.
struct GameInfo {
    const char* id; // names the game's folders
    const char* title;
    const char* exe_name; // ends in ".exe", which Linux drops
    const char* short_name = "";
    uint32_t title_id = 0;
    std::array<float, 4> accent = {}; // red, green, blue, alpha
    const char* blurb = "";
    int32_t kind = Xbox360Disc;
    int32_t art_id = 0;
    const char* grid_path = "";
    const char* hero_url = "";
    const char* logo_path = "";
    const char* source_version = "";
    const char* source_file = "";
    const char* source_size = "";
    const char* source_sha1 = "";
    const char* source_md5 = "";
    const char* source_crc32 = "";
    const char* media_id = "";
    const char* size_text = "";
    uint8_t has_native_mouse = 0;
    const char* native_heights = nullptr; // "720,1080"; null: only 720
    std::vector<DiscVariant> variants;    // in order of preference
    std::vector<GameOption> options;

    const DiscVariant*
    FindDiscVariant(std::string_view serial) const; // null when the game takes no such disc
    std::string Regions() const;                    // of its discs: "USA or Europe"
};

struct ProjectRow {
    const char* title;
    const char* owner;
    const char* repo;
    const char* grid_url;
    const char* hero_url;
    bool shows_channel;
};

const std::vector<ProjectRow>& DefaultProjectRows();

struct HubInfo {
    std::string product_name;
    std::string id; // names the launcher's settings file
    std::string version;
    std::string tagline;
    std::string description;
    std::string developer_year;
    std::string platform = "Xbox 360";
    std::string region_text;
    const uint8_t* hero_png = nullptr;
    uint64_t hero_png_size = 0;
    std::vector<GameInfo> catalog;
    std::string release_repo; // "owner/name"; empty: this build has no updates
    std::string release_tag_prefix = "packages-v";
    std::string appimage_name;
    std::string short_name;
    std::string data_dir_name;
    std::string key_prefix = "port_";
    std::string game_arg;
    std::string release_server_env;
    bool has_frame_rate = true;
    bool has_upscalers = true;
    bool has_controller = true;
    bool has_achievement_toasts = true;
    bool has_video_modes = true;
    std::string community_url;      // empty: no such tile
    std::string steam_art_base_url; // ends in "/"; empty: the launcher brings its own
    std::string art_base_url; // of the catalogue's pictures whose paths are no whole address; ends in "/"
    std::vector<ProjectRow> project_rows = DefaultProjectRows();
};

const HubInfo& Hub();
const std::vector<GameInfo>& Catalog();
int GameCount(); // every index of a game lies below it
void SetHub(HubInfo definition);

// This product's definition, with the discs it takes. A build may hold another game, which lacks some
// features.
HubInfo PindleDashmire(std::vector<DiscVariant> discs, const std::string& game = "Pindle Dashmire",
                       const std::vector<std::string>& lacking = {});

} // namespace cvf::hub

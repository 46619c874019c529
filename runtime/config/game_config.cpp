// game.toml as a whole: finds the project root, runs the section readers in their order, and reads [game]
// and [netplay] itself.
#include "config/game_config.h"

#include "base/data_files.h"
#include "config/game_sections.h"
#include "config/psx_exe.h"

namespace fs = std::filesystem;

// The nearest folder that holds the mark of a project, the description's own without one.
static fs::path find_project_root(const fs::path& own_folder) {
    fs::path folder = own_folder;
    // Looks in the folder itself and at most seven above it.
    for (u32 searched = 0; searched < 8; searched++) {
        // The overload with an error code does not throw, so a folder that cannot be examined
        // counts as one without a mark.
        std::error_code error;
        for (const char* mark : {".gitignore", ".git", "CMakeLists.txt"})
            if (fs::exists(folder / mark, error)) return folder;
        // The root is its own parent, so the climb ends there.
        if (folder.parent_path() == folder) break;
        folder = folder.parent_path();
    }
    return own_folder;
}

// Addresses that the file leaves out come from the executable's header, when there is one.
static void read_executable_addresses(GameConfig& config, const toml::value& game) {
    PsxExeImage image;
    // The executable is opened only if at least one of the four keys is missing, and not again
    // once it has loaded. The error text is dropped, because the code below decides for each key
    // whether it can do without the header.
    for (const char* key : {"load_address", "entry_pc", "text_size", "stack_base"}) {
        std::string ignored;
        if (!image.ok && !find_key(game, key)) image = psx_exe_load(config.exe_path, ignored);
    }
    if (!read_optional_hex(game, "load_address", "game", config.load_address)) {
        if (!image.ok)
            refuse("game.toml: missing 'load_address' in [game] and could not auto-detect from EXE header");
        config.load_address = image.header.load_address;
    }
    // Never refused: without a header, execution starts at the load address, which is already
    // settled at this point.
    if (!read_optional_hex(game, "entry_pc", "game", config.entry_pc))
        config.entry_pc = image.ok ? image.header.initial_pc : config.load_address;
    if (!read_optional_hex(game, "text_size", "game", config.text_size)) {
        if (!image.ok)
            refuse("game.toml: missing 'text_size' in [game] and could not auto-detect from EXE header");
        // Rounds the header's size up to whole 4 KiB: 0x1234 becomes 0x2000, and 0x1000 stays as
        // it is. A size given in the file is taken unrounded.
        config.text_size = (image.header.code_size + 0xFFF) & ~0xFFFu;
    }
    // A stack word of 0 in the header counts as not given and leads to the fixed address as well.
    if (!read_optional_hex(game, "stack_base", "game", config.stack_base))
        config.stack_base = image.ok && image.header.stack_word ? image.header.stack_word : 0x801FFFF0;
}

// Answers the executable's path as written.
static std::string read_game(GameConfig& config, const toml::value& game) {
    config.name = toml::find<std::string>(game, "name");
    read_optional(game, "id", config.id);
    read_optional(game, "region", config.region);
    read_optional(game, "players", config.players);
    std::string exe;
    if (!read_optional(game, "exe", exe) && !read_optional(game, "rom", exe))
        refuse_in(config, "[game] missing 'exe' or 'rom' field");
    // Must be set before the next call, which may open the executable at this path.
    config.exe_path = resolve_against_dir(config.project_root, exe);
    read_executable_addresses(config, game);

    std::vector<std::string> discs;
    std::string disc;
    // disc is looked at only when discs is missing, and becomes a list of one. If both are given,
    // discs wins.
    if (!read_optional(game, "discs", discs) && read_optional(game, "disc", disc)) discs = {disc};
    for (const std::string& path : discs)
        config.discs.push_back(resolve_against_dir(config.project_root, path));
    read_optional(game, "disc_serials", config.disc_serials);
    // Whether the key was given is kept apart from the value, since 0 is a possible CRC.
    config.has_disc_crc = read_optional_hex(game, "disc_crc", "game", config.disc_crc);
    read_optional(game, "disc_sha1", config.disc_sha1);
    config.disc_sha1 = ascii_lower(config.disc_sha1);
    return exe;
}

// How each of two netplay players sees the game on a shared screen.
static void read_local_viewport(GameConfig& config, const toml::value& netplay) {
    // A reference, so the lower-case form is what the configuration keeps. An empty text means
    // that no local viewport is asked for, and the other settings here are refused without one.
    std::string& viewport = config.local_viewport;
    read_optional(netplay, "local_viewport", viewport);
    viewport = ascii_lower(viewport);
    if (!viewport.empty() && viewport != "vertical_split")
        refuse("[netplay] local_viewport must be \"vertical_split\", got '{}'", viewport);

    std::string& aspect = config.local_viewport_aspect;
    read_optional(netplay, "local_viewport_aspect", aspect);
    aspect = ascii_lower(aspect);
    if (!aspect.empty()) {
        if (aspect != "16:9" && aspect != "21:9" && aspect != "adaptive")
            refuse("[netplay] local_viewport_aspect must be \"16:9\", \"21:9\", or \"adaptive\", got '{}'",
                   aspect);
        if (viewport.empty()) refuse("[netplay] local_viewport_aspect requires local_viewport");
    }

    std::string& renderer = config.local_viewport_renderer;
    // Checked only when the key is present, so the value preset in the configuration does not call
    // for a viewport.
    if (read_optional(netplay, "local_viewport_renderer", renderer)) {
        renderer = ascii_lower(renderer);
        if (renderer != "native_wide" && renderer != "projection")
            refuse("[netplay] local_viewport_renderer must be \"native_wide\" or \"projection\", got '{}'",
                   renderer);
        if (viewport.empty()) refuse("[netplay] local_viewport_renderer requires local_viewport");
    }

    bool has_address = find_key(netplay, "local_viewport_state_addr");
    // Compares the presence of the two keys: both or neither pass, one alone is refused.
    if (has_address != (find_key(netplay, "local_viewport_state_values") != nullptr))
        refuse("[netplay] local_viewport_state_addr and local_viewport_state_values must be set together");
    if (!has_address) return;
    if (viewport.empty()) refuse("[netplay] local_viewport_state_addr requires local_viewport");
    read_optional_hex(netplay, "local_viewport_state_addr", "netplay", config.local_viewport_state_addr);
    read_optional_hex_list(netplay, "local_viewport_state_values", "netplay",
                           config.local_viewport_state_values);
    if (config.local_viewport_state_values.empty())
        refuse("[netplay] local_viewport_state_values must not be empty");
}

static void read_netplay(GameConfig& config, const toml::value& netplay) {
    read_optional(netplay, "require_cue", config.require_cue);
    read_optional(netplay, "required_tracks", config.required_tracks);
    // The flag tells a missing key from a lead-out position given as 0.
    config.has_required_leadout_lba =
        read_optional(netplay, "required_leadout_lba", config.required_leadout_lba);
    read_optional(netplay, "required_disc_fp", config.required_disc_fp);
    config.required_disc_fp = ascii_lower(config.required_disc_fp);
    read_optional(netplay, "required_disc_fps", config.required_disc_fps);
    // Loops by reference to change the stored texts in place, so that they have one spelling
    // whatever case the file uses.
    for (std::string& fingerprint : config.required_disc_fps) fingerprint = ascii_lower(fingerprint);
    read_local_viewport(config, netplay);
}

// Each step builds on earlier ones: the project root is needed to resolve the paths in [game], and
// read_game must run before read_recompiler_inputs, which receives the executable's path as
// written.
GameConfig load_game_config(const fs::path& path) {
    GameConfig config;
    // A bare file name has no parent folder, so a relative path is made absolute before the search
    // for the project root climbs from it.
    config.config_path = path.has_root_directory() ? path : fs::absolute(path);
    if (!fs::exists(config.config_path)) refuse("game config not found: {}", config.config_path.string());
    config.project_root = find_project_root(config.config_path.parent_path());

    toml::value document;
    // Only syntax errors are reworded here to name the file; other exceptions pass through to the
    // caller.
    try {
        document = read_toml_file(config.config_path);
    } catch (const TomlSyntaxError& error) {
        refuse("TOML syntax error in {}: {}", config.config_path.string(), error.what());
    }

    const toml::value* game = find_key(document, "game");
    // [program] serves as another name for the same block and is looked at only when [game] is
    // missing.
    if (!game) game = find_key(document, "program");
    if (!game) refuse_in(config, "missing [game] (or [program]) block");
    std::string exe_text = read_game(config, *game);
    if (const toml::value* netplay = find_key(document, "netplay")) read_netplay(config, *netplay);
    read_recompiler_inputs(config, document, exe_text);
    read_codegen_lists(config, document);
    read_vsync_query(config, document);
    read_widescreen(config, document);
    load_runtime_config(config.runtime, document, config.project_root);
    read_draw_distance(config, document);
    return config;
}

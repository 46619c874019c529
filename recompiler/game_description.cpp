#include "game_description.h"

#include "base/file_content.h"
#include "config/game_config.h"
#include "config/psx_exe.h"
#include "config/toml_file.h"
#include "disc/boot_executable.h"
#include "disc/disc_identity.h"
#include "disc/disc_image.h"
#include "disc/disc_selection.h"

#include <algorithm>
#include <cstring>
#include <fmt/format.h>
#include <fstream>
#include <stdexcept>

namespace {

// One function a line, in hexadecimal; what follows is for people.
std::vector<u32> read_seeds(const GameConfig& config) {
    std::ifstream file(config.seeds);
    if (!file && config.strict) throw std::runtime_error("cannot read the seeds " + config.seeds.string());
    std::vector<u32> seeds;
    for (std::string line; std::getline(file, line);) {
        if (line.find_first_not_of(" \t\r") == std::string::npos || line[0] == '#') continue;
        seeds.push_back((u32)parse_hex_field(line, "seeds"));
    }
    return seeds;
}

void take_patches(const GameConfig& config, GameModuleInput& game) {
    for (const RecompilerPatch& patch : config.patches) {
        const u32 offset = physical(patch.address) - physical(game.load_address);
        u32 word = 0;
        const bool inside = (u64)offset + 4 <= game.bytes.size();
        if (inside) memcpy(&word, &game.bytes[offset], 4);
        if (!inside || word != patch.expected)
            throw std::runtime_error(fmt::format("patch '{}': 0x{:08X} holds 0x{:08X} in place of 0x{:08X}",
                                                 patch.id, patch.address, word, patch.expected));
        game.patches[physical(patch.address)] = patch.replacement;
    }
}

void add(std::set<u32>& sites, const std::vector<u32>& addresses) {
    for (const u32 address : addresses)
        if (address) sites.insert(physical(address));
}

template <typename Record> void add(std::set<u32>& sites, const std::vector<Record>& records) {
    for (const Record& record : records) sites.insert(physical(record.address));
}

void take_sites(const GameConfig& config, EmitOptions& emit) {
    add(emit.function_hooks, config.mod_function_entry_funcs);
    add(emit.instruction_hooks, config.mod_instruction_sites);
    add(emit.prepared_sites, config.draw_distance_clamps);
    add(emit.prepared_sites, config.a1_sites);
    add(emit.prepared_sites, config.sprite_tag_funcs);
    for (const auto* list :
         {&config.bias_sites, &config.bias_lower_sites, &config.range_sites, &config.slti_sites,
          &config.slti_lower_sites, &config.bltz_sites, &config.bgez_sites, &config.negsub_sites,
          &config.vxrange_sites, &config.depth_sites, &config.plane_nx_sites, &config.xclip_load_sites,
          &config.branch_keep_sites, &config.clip_edge_x_load_sites, &config.backdrop_x_sites,
          &config.screen_x_sites, &config.nclip_keep_sites, &config.nclip_exact_sites})
        add(emit.widescreen_sites, *list);
    add(emit.widescreen_sites, config.cull_keep);
    add(emit.widescreen_sites, config.cull_angle);
    add(emit.widescreen_sites, config.aspect_cone_sites);
    add(emit.widescreen_sites, config.signed_x_bounds);
    add(emit.widescreen_sites, config.masked_reject);
    const Bg2dDecl& background = config.bg2d;
    add(emit.widescreen_sites, {background.count_site, background.startcol_site, background.startx_site,
                                background.stream_left_site, background.stream_right_site});
}

std::string quoted(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        if ((u8)c >= ' ' && c != 0x7F) out += c;
    }
    return out + '"';
}

} // namespace

void write_if_new(const std::filesystem::path& path, std::string_view bytes) {
    if (std::filesystem::exists(path) && file_content(path) == bytes) return;
    std::ofstream file(path, std::ios::binary);
    if (!file.write(bytes.data(), (std::streamsize)bytes.size()).flush())
        throw std::runtime_error("cannot write " + path.string());
}

EmitOptions read_game_sites(const GameConfig& config) {
    EmitOptions sites;
    take_sites(config, sites);
    return sites;
}

GameModuleInput read_game_folder(const std::filesystem::path& folder) {
    const GameConfig config = load_game_config(folder / "game.toml");
    std::string message;
    PsxExeImage exe = psx_exe_load(config.exe_path, message);
    if (!exe.ok) throw std::runtime_error(config.exe_path.string() + ": " + message);
    GameModuleInput game;
    game.load_address = config.load_address;
    game.bytes = std::move(exe.code);
    game.bytes.resize(std::min<size_t>(game.bytes.size(), config.text_size));
    take_patches(config, game);
    game.entries = read_seeds(config);
    game.entries.push_back(config.entry_pc);
    game.entries.insert(game.entries.end(), config.mod_function_entry_funcs.begin(),
                        config.mod_function_entry_funcs.end());
    game.whole_image = config.discovery == "whole-image";
    take_sites(config, game.emit);
    return game;
}

// For the owner of the image, who may have a better one.
static std::string explain_missing_program(const DiscImageSelection& selection) {
    const std::string archive = disc_explain_archive(selection.requested_path);
    if (!archive.empty()) return archive;
    if (!selection.notice.empty()) return selection.notice;
    DiscImage image;
    if (!disc_image_open(&image, selection.mount_path))
        return "The file can't be read, is empty, or lists tracks that don't fit their files.";
    if (disc_track_is_audio(&image, 1)) return "This is a music CD.";
    return "This is no disc of the console, or only a part of one.";
}

// What mods name the game by. TOML takes no letters of older systems, which a program's name may have.
static std::string id_of_game(const DiscInspection& identity, const std::filesystem::path& image) {
    if (!identity.serial.empty()) return identity.serial;
    const std::string program = disc_serial(image);
    return std::ranges::all_of(program, [](char c) { return (u8)c < 0x80; }) ? program : "";
}

DiscGame read_disc_game(const std::filesystem::path& disc) {
    if (!std::filesystem::exists(disc))
        throw std::runtime_error(fmt::format("There is no disc image at {}.", disc.string()));
    const DiscImageSelection selection = disc_resolve_image_path(disc);
    if (boot_executable_is_cut(selection.mount_path)) throw std::runtime_error(BOOT_EXECUTABLE_IS_CUT);
    DiscGame game{disc, {}, {}, {}, {}, {}};
    game.exe = read_boot_executable(selection.mount_path, game.file);
    if (game.exe.empty())
        throw std::runtime_error(fmt::format("There is no program to start on {}. {}", disc.string(),
                                             explain_missing_program(selection)));
    std::string message;
    memcpy(&game.header, game.exe.data(), sizeof game.header);
    if (!psx_exe_validate_header(game.header, message))
        throw std::runtime_error(fmt::format("{} can't be started: {}.", game.file, message));
    game.identity = disc_inspect(disc, "", 0, 0, 0, nullptr);
    game.id = id_of_game(game.identity, selection.mount_path);
    return game;
}

// Dumps are called "Name (Region) (Disc 1)".
static std::string name_of_game(const std::filesystem::path& disc) {
    const std::string stem = disc.stem().string();
    const std::string name = stem.substr(0, stem.find_first_of("([", 1));
    return name.substr(0, name.find_last_not_of(' ') + 1);
}

static std::string disc_line(const std::filesystem::path& disc) {
    return fmt::format("\ndisc = {}\n", quoted(std::filesystem::absolute(disc).string()));
}

bool is_game_folder_of(const std::filesystem::path& folder, const std::filesystem::path& disc) {
    return file_content(folder / "game.toml").find(disc_line(disc)) != std::string::npos;
}

// As the console loads it, whose word is the header's: the file may be longer or shorter, and what is cleared
// afterwards may lie in it.
static std::string loaded_program(const DiscGame& game) {
    PsxExeHeader header = game.header;
    header.bss_size = 0;
    std::string program((const char*)game.exe.data(), game.exe.size());
    program.replace(0, sizeof header, (const char*)&header, sizeof header);
    program.resize(sizeof header + header.code_size);
    return program;
}

// Nobody has looked into the game: it may be for two, and what is projected tells a scene from a menu.
void write_game_folder(const DiscGame& game, const std::filesystem::path& folder) {
    const auto& [disc, file, exe, header, identity, id] = game;
    std::filesystem::create_directories(folder);
    write_if_new(folder / PROGRAM_FILE, loaded_program(game));
    write_if_new(folder / ".gitignore", ""); // makes the folder the root of the description's paths
    write_if_new(folder / "seeds.txt", "");
    write_if_new(
        folder / "game.toml",
        fmt::format(
            "# Written by the build from the disc.\n"
            "[runtime]\noverlay_cache = true\n\n"
            "[game]\nname = {}\nid = {}\nregion = {}\nplayers = 2\nexe = \"{}\"{}"
            "load_address = \"{:08X}\"\nentry_pc = \"{:08X}\"\ntext_size = \"{:X}\"\nstack_base = \"801FFFF0\"\n\n"
            "[recompiler]\nseeds = \"seeds.txt\"\n\n[widescreen]\ngte_game_mode = true\n\n"
            "[controller]\np1_device = \"auto\"\n",
            quoted(name_of_game(disc)), quoted(id), quoted(identity.region), PROGRAM_FILE, disc_line(disc),
            header.load_address, header.initial_pc, header.code_size));
}

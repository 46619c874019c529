// A folder with a game's description, game.toml, and its executable: what a game module is made from. For a
// disc the folder can be made.
#pragma once

#include "config/game_config.h"
#include "config/psx_exe.h"
#include "disc/disc_identity.h"
#include "game_module.h"

// The hooks and sites that a game.toml names.
EmitOptions read_game_sites(const GameConfig& config);

GameModuleInput read_game_folder(const std::filesystem::path& folder);

// The program that a disc starts.
struct DiscGame {
    std::filesystem::path disc;
    std::string file;
    std::vector<u8> exe;
    PsxExeHeader header;
    DiscInspection identity;
    std::string id; // its serial, else what its program is: "PSXEXE-89ABCDEF"
};
DiscGame read_disc_game(const std::filesystem::path& disc);

// Too long a name for a disc: a file that is called so there would be taken for the program.
inline constexpr char PROGRAM_FILE[] = "BOOT_PROGRAM.EXE";

// What depends on the file is made anew only when it changes.
void write_if_new(const std::filesystem::path& path, std::string_view bytes);

// Writes the disc's executable and a description without any sites.
void write_game_folder(const DiscGame& game, const std::filesystem::path& folder);
bool is_game_folder_of(const std::filesystem::path& folder, const std::filesystem::path& disc);

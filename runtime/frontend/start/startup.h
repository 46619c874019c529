// What start-up knows, from the command line to the first guest instruction. Each step reads and completes
// the record and says "go on" or gives the program's exit status; main.cpp holds their order.
#pragma once

#include "config/game_config.h"
#include "config/user_settings.h"
#include "frontend/start/command_line.h"
#include "frontend/start/netplay.h"

#include <filesystem>
#include <string>

enum { GO_ON = -1 };

struct MemoryCardChoice {
    std::filesystem::path path; // empty: the standard file in the card folder
    bool enabled = true;
};

struct Startup {
    const char* program; // as it was started
    StartupOptions options;
    NetplayConfig netplay;

    std::filesystem::path description; // game.toml; empty = the BIOS runs alone
    GameConfig game;
    UserSettings settings;

    std::string game_name = "Vantrel";
    std::string window_title = "Pindle Dashmire Dudivaredu";
    std::string language = "en";
    std::filesystem::path card_folder;
    MemoryCardChoice cards[2];

    std::filesystem::path disc;         // the player's; empty = none
    std::filesystem::path mounted_disc; // that, or the image that the mods made of it
    std::string disc_serial;            // "ABCD-12345", or empty
    i32 disc_index = 1;                 // among the discs of the game
    std::filesystem::path bios;

    bool has_game() const { return !description.empty(); }
    std::filesystem::path folder() const;
};

// configuration.cpp
int read_game_description(Startup& startup);
int read_settings(Startup& startup);
int prepare_card_folder(Startup& startup);
int arm_game_options(Startup& startup);
// disc_gate.cpp
int choose_disc(Startup& startup);
// mods.cpp
int read_mods(Startup& startup);
int set_up_overlays(Startup& startup);
int activate_mods(Startup& startup);
int mount_mod_disc(Startup& startup);
// bios_choice.cpp
int choose_bios(Startup& startup);
int load_bios(Startup& startup);
int decide_boot_mode(Startup& startup);
// video_setup.cpp
int choose_renderer(Startup& startup);
// device_startup.cpp
int start_devices(Startup& startup);
// host_window.cpp
int open_host(Startup& startup);
// guest_start.cpp
int open_memory_cards(Startup& startup);
int create_machine(Startup& startup);
int prepare_save_states(Startup& startup);
int arm_traces(Startup& startup);
int run_guest(Startup& startup);

void arm_diagnostics(); // frontend_diagnostics.cpp

// Ends start-up: the line for the terminal, also in a window when nobody sees one and the step has shown
// none. Gives the exit status.
int refuse(const std::string& line, const std::string& explanation = "");
extern u32 messages_before_step;

// How to name a file that start-up could not find: the prompt says what for, the option where.
void explain_missing_file(const std::string& prompt, const char* option);

// The program's options. Nothing here fails: words that mean nothing are named and passed over.
#pragma once

#include "base/types.h"
#include "frontend/start/netplay.h"

#include <string>

struct StartupOptions {
    std::string bios_path;
    bool bios_explicit = false; // chosen by the player, not by the game
    std::string game_path;      // the game description
    std::string disc_path;
    std::string memcard_dir;
    i32 renderer_request = -1; // RendererChoice, -1 = none
    std::string window_title;
};

extern u8 from_launcher; // offers the way back to the launcher

bool asks_for_help(int argc, char** argv);
void print_help(const char* program);

// Also sets headless_mode and from_launcher.
void read_command_line(int argc, char** argv, StartupOptions& options, NetplayConfig& netplay);

// Writes a game's executable as a module: its functions, and the tables by which the runtime finds a host
// function for a guest address.
#pragma once

#include "emitter.h"
#include "source_files.h"

struct GameModuleInput {
    u32 load_address;
    std::vector<u8> bytes; // of the executable, without its header
    std::vector<u32> entries;
    bool whole_image = true;
    EmitOptions emit; // hooks and sites
};

ModuleCounts write_game_module(const GameModuleInput& game, const ModuleOptions& options);

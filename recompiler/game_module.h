// Writes a game's executable as a module: its functions, and the tables by which the runtime finds a host
// function for a guest address.
#pragma once

#include "emitter.h"
#include "source_files.h"

#include <map>

struct GameModuleInput {
    u32 load_address;
    std::vector<u8> bytes;      // of the executable as the disc has it, without its header
    std::map<u32, u32> patches; // words to compile in place of the executable's, by physical address
    std::vector<u32> entries;
    bool whole_image = true;
    EmitOptions emit; // hooks and sites
};

ModuleCounts write_game_module(const GameModuleInput& game, const ModuleOptions& options);

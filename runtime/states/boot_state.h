// A state kept in a file of its own. The machine can be written to one at the moment the game starts.
#pragma once

#include "board/cpu_context.h"

#include <filesystem>

// As savestate_restore.
u32 boot_state(const std::filesystem::path& path, u32 bios_id, u32 entry, CpuContext* cpu);

extern std::filesystem::path boot_state_path;             // written once; empty = nothing is
void savestate_write_boot_state(CpuContext* cpu, u32 pc); // for BIOS 0 and entry 0

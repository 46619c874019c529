// What mods change in the game's program: all of it or nothing, once the BIOS has brought the
// program into memory.
#pragma once

#include "base/types.h"
#include "mods/packages/plan.h"

#include <filesystem>
#include <string>

extern u32 mod_exe_entry_address; // physical

// Compares the active plan's guards with the program on the disc and waits for its start. False: a guard
// failed, which stands on a line.
bool expect_executable(const std::filesystem::path& disc, std::string name);
void forget_executable_writes();

void mod_apply_boot_plan(u32 pc); // for every function that is called, until the program starts
int mod_apply_plan_write(const ModPlanWrite& write); // 1 = memory held something else
// A loaded state brings the memory as it was when it was saved, with mods or without.
void mod_reapply_after_state_load();

// The console's processor and memory without a BIOS: loads a guest program and runs it to its end.
#pragma once

#include "board/cpu_context.h"
#include <string>

extern CpuContext bare_cpu;

void bare_machine_power_on();
u32 bare_machine_load(const std::string& elf_path); // returns the entry
// Calls the guest function at `entry` in the interpreter and returns its result.
u32 bare_machine_call(u32 entry, u32 a0 = 0, u32 a1 = 0);

// Powers on, runs a program made with guest_support/bare_program.h, and returns what it printed.
std::string bare_machine_printed(const std::string& elf_path);

// Runs guest code compiled and interpreted from the same random registers and memory, and compares both at
// every control transfer: place, registers, cycles, stores. Answers of devices depend on the time at which
// they are asked, so an access at another cycle shows.
//
// Linking the library `side_by_side` leads the polls and traps of the code to here.
#pragma once

#include "board/cpu_context.h"
#include "processor/recompiled/generated_module.h"

#include <functional>
#include <random>
#include <string>
#include <vector>

namespace side_by_side {

struct CompiledCode {
    // The host function for a guest address and what it wants in resume_pc; null = no code of this module.
    std::function<GeneratedFunction*(u32 pc, u32* resume_pc)> find;
    std::function<void()> begin = [] {}; // before each run
    std::function<bool(u32 pc)> begins_function;
    bool polls_between_functions; // when one runs into the next (BIOS code)
    // Goes on at `pc` in place of calling the function; only the places where it comes back
    // are compared then.
    std::function<void(CpuContext* ctx, u32 pc)> enter = {};
    std::function<void(CpuContext* ctx, std::mt19937& random)> registers = {}; // to begin with
    const GameModule* game = nullptr; // whose functions may call each other as functions of the host
    // Physical; a run that writes here ends: only the interpreter notices.
    std::vector<std::pair<u32, u32>> code;
};

struct Totals {
    u64 runs, transfers;
};

// Prepares memory around the code that already is in it: [data_start, data_end) is filled at random.
void fill_memory(u32 data_start, u32 data_end, std::mt19937& random);

// Empty when both runs agree, else what differs first.
std::string compare(const CompiledCode& code, u32 entry, std::mt19937& random, Totals& totals);

} // namespace side_by_side

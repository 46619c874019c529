// Guest programs made up of what compilers and people write in loops: counted ones within each other, ones
// that wait, ways out and into the middle, with every kind of instruction in the shadow of loads and in the
// slots of branches.
#pragma once

#include "board/cpu_context.h"

#include <random>
#include <vector>

inline constexpr u32 random_program_start = 0x80010000; // its first function

std::vector<u32> random_program(u32 seed);

// Registers and stack as such code expects them: pointers to memory and devices, and return addresses out of
// `places`.
void prepare_for_random_program(CpuContext* ctx, const std::vector<u32>& places, std::mt19937& random);

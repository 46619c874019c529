// Where the program was, a thousand times a second of the processor's, once the race is on: addresses
// relative to the program's own code, as its linker map gives them.
#pragma once

#include "base/types.h"

constexpr u32 FIRST_RACE_FRAME = 900;               // the game plays by itself then
constexpr const char* PROFILE_FILE = "profile.bin"; // u64 each

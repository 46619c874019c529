// The program that a disc starts.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

enum : u32 {
    EXE_HEADER_BYTES = 2048,
    EXE_BYTES_MAX = (8 << 20) + EXE_HEADER_BYTES
}; // main RAM holds no more

// The whole file, its header included; empty when there is none. A file called `name` is preferred to the one
// that SYSTEM.CNF names; `name` becomes what it is called on the disc.
std::vector<u8> read_boot_executable(const std::filesystem::path& disc, std::string& name);
bool boot_executable_is_cut(const std::filesystem::path& disc); // the image ends before it does
inline constexpr char BOOT_EXECUTABLE_IS_CUT[] =
    "This disc image was copied only in part: it ends before the game's program does. Copy it again.";

// What the disc is known by: "ABCD-12345" where the program is called ABCD_123.45. Many games call it PSX.EXE
// or MAIN.EXE; these are told apart by what it is, as in "PSXEXE-89ABCDEF". Empty when there is no program.
std::string disc_serial(const std::filesystem::path& disc);
std::string program_serial(const std::string& file,
                           const std::vector<u8>& exe); // the same of the program alone

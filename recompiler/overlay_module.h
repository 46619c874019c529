// Writes code that a game loaded while it ran as the source of a shared library, with the list of what guest
// bytes each function was made from. All it knows is which words ran and where jumps led.
#pragma once

#include "emitter.h"

#include <filesystem>
#include <map>

// What ran in one place of RAM. A segment's code has its own addresses: KUSEG, KSEG0 or KSEG1.
struct ExecutedCode {
    u32 segment = 0x80000000;
    std::map<u32, u32> words; // by address in that segment
    std::set<u32> entries;    // where jumps from outside led
};

// Text of lines "image SEGMENT", "w ADDRESS WORD" and "e ADDRESS", all numbers hexadecimal.
std::vector<ExecutedCode> read_executed_code(const std::filesystem::path& path);

// Functions that begin at their lowest address and consist of words that ran alone.
Discovery divide_executed_code(const ExecutedCode& code);

// NAME.c and NAME.ranges in the folder, NAME telling the place, the content and for which program. Empty:
// nothing to compile.
std::string write_overlay_module(const ExecutedCode& code, const EmitOptions& sites,
                                 const std::string& interface, const std::filesystem::path& folder);

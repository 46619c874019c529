// PS-X EXE, the console's program format: a 2 KB header, then the code image that is copied into main RAM.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct PsxExeHeader {
    char magic[8]; // "PS-X EXE"
    u32 unused_8[2];
    u32 initial_pc;
    u32 unused_20;
    u32 load_address;
    u32 code_size; // without the header
    u32 unused_32[2];
    u32 bss_address;
    u32 bss_size;
    u32 unused_48[2];
    u32 stack_word;
    u8 unused_60[1988];
};
static_assert(sizeof(PsxExeHeader) == 2048);

struct PsxExeImage {
    PsxExeHeader header = {};
    std::vector<u8> code;
    bool ok = false;
};

// Both replace `message` by the reason of a refusal, or by a warning when the entry lies outside the image.
bool psx_exe_validate_header(const PsxExeHeader& header, std::string& message);
PsxExeImage psx_exe_load(const std::filesystem::path& path, std::string& message);

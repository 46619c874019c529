// From the BIOS path that the player gave to an existing file, and from a file to the backend that
// can run it.
#pragma once

#include "bios/bios_modules.h"

#include <filesystem>
#include <string>

// The requested path itself when nothing was found; it then need not exist.
std::filesystem::path locate_bios(const char* requested, const char* program_path);
std::filesystem::path resolve_bios_candidate(const std::filesystem::path& path);
std::filesystem::path find_bios_in_folder(const std::string& name_key, const std::filesystem::path& folder);

enum { BIOS_FILE_MAX = 0x800000 }; // larger files are not read

// Size and CRC-32 of a regular file; false when it can't be read.
bool checksum_image(const std::filesystem::path& path, u32* crc, u64* size);
// The registered backend for the file's image. Both outputs stay 0 for a file that can't be read.
const GeneratedBiosModule* identify_bios(const std::filesystem::path& path, u32* crc, u64* size);

std::string bios_accepted_list_text();
void show_message_string(const char* title,
                         const char* text); // show_message as information, not as a warning

// Native BIOS modules: built once from the player's own image by the toolchain beside the program, kept
// in a cache, loaded as shared libraries. Nothing of a module is trusted before it has been checked
// against the image.
#pragma once

#include "bios/bios_modules.h"

#include <filesystem>
#include <string>

struct BiosProfile { // an image that can be compiled on first use
    const char* stem;
    const char* name;
    u32 crc32;
    u32 size;
};

extern const BiosProfile bios_profiles[5];
extern const BiosProfile* extra_bios_profile; // null but in tests, which bring an image of their own

const BiosProfile* find_bios_profile(u32 crc, u64 size);

struct OverlayToolchain {
    std::filesystem::path folder;
    std::filesystem::path python, builder, recompiler;
    std::filesystem::path tcc; // empty = not there
    std::filesystem::path gcc; // named by compiler.txt; empty = the system's
    bool use_gcc;
};

bool find_overlay_toolchain(const std::filesystem::path& program_folder, OverlayToolchain* out);
bool bios_toolchain_ready(const std::filesystem::path& program_folder); // and there is a BIOS to fall back on
std::string shell_quoted(const std::string& text);                      // as one word
bool system_c_compiler_available(); // gcc, cc or clang in PATH that can build; asked once

std::filesystem::path bios_module_cache_path(const std::filesystem::path& program_folder,
                                             const BiosProfile& profile);
bool bios_module_cached(const std::filesystem::path& image, const std::filesystem::path& program_folder);

// Null with a reason when there is no usable module.
const GeneratedBiosModule* bios_backend_build_or_load(const std::filesystem::path& image,
                                                      const std::filesystem::path& program_folder,
                                                      bool allow_build, std::string* reason);
const GeneratedBiosModule* load_bios_module(const std::filesystem::path& module, const BiosProfile& profile,
                                            std::string* reason);

// Whether a module's description fits the image and its own tables are sound; else the reason.
bool bios_module_sound(const GeneratedBiosModule& module, u32 crc, u32 size, std::string* reason);

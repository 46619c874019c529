// The whole console in a file, by slots.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

void savestate_init_dirs(const std::filesystem::path& folder, u32 bios_sum, u32 entry, const char* bios_tag,
                         u32 bios_id);
extern std::string savestate_name_suffix;
int savestate_request_load(i32 slot); // 1 = queued

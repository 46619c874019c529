// Steam's own files, which are never left half written: reading, backup, replacement.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace cvf::hub {

enum class SteamFile { Read, Missing, Unreadable };

SteamFile ReadSteamFile(const std::filesystem::path& path, std::string& content);
void BackUpSteamFile(const std::filesystem::path& path); // a copy beside it, in place of the one before
bool WriteSteamFile(const std::filesystem::path& path, std::string_view content);

// Turns Steam's controller configuration off for a shortcut, so that the game gets the gamepad as it is.
// `config` is the account's folder. What can't be edited safely stays as it is.
void DisableSteamInput(const std::filesystem::path& config, uint32_t id);

} // namespace cvf::hub

// Start-up of compiled overlays: where captures and libraries lie, which compiler makes them,
// and its command.
#pragma once

#include <filesystem>
#include <string>

enum OverlayTier { TIER_GCC = 1, TIER_TCC = 3 };
const char* overlay_backend_name(int tier); // "auto" for what is no tier
OverlayTier resolve_overlay_backend(const std::string& configured, bool gcc_usable);

struct CaptureSettings {
    std::string store, root; // a file, or a folder that gets one for each game; at most one matters
    std::filesystem::path base;
};
// From the environment, else from the first env file that says something.
CaptureSettings read_capture_settings(const std::filesystem::path& project_root,
                                      const std::filesystem::path& program_folder);

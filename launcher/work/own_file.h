// The file that players start this launcher by.
#pragma once

#include <filesystem>

namespace cvf {

std::filesystem::path RunningAppImage(); // empty: the launcher runs from a folder

namespace hub {
std::filesystem::path LauncherFilePath(); // the AppImage, else the program; empty when unknown
} // namespace hub

} // namespace cvf

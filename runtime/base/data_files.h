// Where the program's files lie: beside the executable, whatever folder it was started from. Except for
// resolve_against_dir nothing here throws.
#pragma once

#include <filesystem>
#include <string>

// The folder of the executable; for an AppImage, whose own files lie in a read-only mount, that
// of the AppImage.
std::filesystem::path executable_dir(const char* program_path);

std::filesystem::path running_appimage(); // that holds this program; empty: it runs from a folder

bool path_exists(const std::filesystem::path& path); // anything of that name; an error counts as no

std::filesystem::path absolute_path(const std::filesystem::path& path, std::error_code& error);

// Where a link leads, also before there is a file.
std::filesystem::path follow_links(std::filesystem::path path);

// The nearest folder from `start` upwards that holds `name`; empty when none does.
std::filesystem::path find_file_upward(const std::filesystem::path& start, const std::filesystem::path& name);

// `name` as given, else beside the executable, else in a folder above it; empty when it is nowhere.
std::filesystem::path resolve_data_file(const std::filesystem::path& name, const char* program_path);

std::filesystem::path resolve_against_dir(const std::filesystem::path& base,
                                          const std::filesystem::path& path);
std::filesystem::path resolve_beside_executable(const char* program_path, const std::filesystem::path& path);

// The path in the first line of a file beside the executable (disc.cfg, bios.cfg); empty when there is none.
std::filesystem::path read_path_file(const char* program_path, const char* file_name);

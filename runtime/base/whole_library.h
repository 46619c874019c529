// The dynamic loader maps a library without asking whether all of its file is there; what a cut one lacks
// would end the program when it is touched.
#pragma once

#include <filesystem>

bool is_whole_library(const std::filesystem::path& path);

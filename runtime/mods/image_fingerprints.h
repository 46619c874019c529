// The SHA-256 by which packages recognise the player's disc and its program; empty when it can't be read,
// with a line that says why.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>

// Of the program that the disc starts, preferably a file called `name`.
std::string executable_fingerprint(const std::filesystem::path& disc, std::string name);

// Of the file with the disc's data, or of all sectors of a CHD. Reading a disc takes seconds: the result is
// kept in `cache` until the file has another size or time.
std::string disc_fingerprint(const std::filesystem::path& disc, const std::filesystem::path& cache);

// Writes a BIOS image as a module: its functions in several source files, and one with the tables by which
// the dispatch loop finds them.
#pragma once

#include "bios_image.h"
#include "source_files.h"

ModuleCounts write_bios_module(const BiosImage& image, const ModuleOptions& options);

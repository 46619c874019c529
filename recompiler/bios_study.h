// Finds out how a BIOS image uses memory by starting it: where it copies its kernel and its shell, which
// kernel code it rewrites, and what it calls on the way.
#pragma once

#include "bios_image.h"

// Fails with a message when the image doesn't get to its shell.
BiosImage study_bios(const std::string& path, const std::string& name, bool shipped);

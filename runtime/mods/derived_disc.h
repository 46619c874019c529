// A mod may come as a patch that makes another disc image out of the player's. The newest result is kept in
// the mods folder; the player's image stays as it is.
#pragma once

#include "mods/packages/plan.h"

// Gives the image to mount in `derived`: built now, or earlier. False with a reason in `error`.
bool build_derived_disc(const ModPlan& plan, const std::filesystem::path& disc,
                        const std::filesystem::path& mods, std::filesystem::path& derived,
                        std::string& error);

// Called again and again while an image is made, which takes a while, with the share that is done (0 to 1).
// False gives up.
extern bool (*derived_disc_progress)(const std::string& mod, double done);

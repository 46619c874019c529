// How a plan's texts name what is written.
#pragma once

#include "mods/packages/package.h"

inline const char* target_name(ModPatchTarget target) {
    static const char* const names[] = {"main_exe", "disc_raw", "disc_user"};
    return names[(int)target];
}

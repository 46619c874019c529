// What is in force of the player's mods. Only start-up changes it, on the main thread.
#pragma once

#include "mods/packages/plan.h"

extern VantrelV4::ModPackageManager mod_packages;
extern ModPlan mod_active_plan; // not valid: the game runs as it is

// The game runs without mods from now on, whatever a part of them has changed so far.
void mods_switch_off();

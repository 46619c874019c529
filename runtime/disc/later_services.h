// What the disc and sound devices call of subsystems that do not exist yet; the neutral defaults are in the
// source.
#pragma once

#include "base/types.h"

// Applies the active mods' disc writes to a sector just read; `raw` = all 2352 bytes, else 2048 of user data.
void mod_patch_disc_sector(u32 lba, int raw, u8* sector, u32 size);

// Follows the slot in a save state's name: "_disc2" while disc 2 of several is in the drive.
extern char savestate_disc_token[16];

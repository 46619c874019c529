/*
 * Sectors pass through unchanged, and the token starts out empty.
 */
#include "disc/later_services.h"

void mod_patch_disc_sector(u32, int, u8*, u32) {}

char savestate_disc_token[16];

#include "devices/later_services.h"

void mod_patch_disc_sector(u32, int, u8*, u32) {}

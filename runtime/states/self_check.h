// Plays a piece of the game twice from one state and compares: the console must do the same both times.
#pragma once

#include "board/cpu_context.h"

void selfcheck_init(CpuContext* ctx, u32 bios_sum, u32 entry);
void selfcheck_frame(int hold);
int selfcheck_mash_input(u16* buttons); // 1 = it plays by itself
void selfcheck_at_present();

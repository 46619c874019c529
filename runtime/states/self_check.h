// Proves that the console does the same twice, which rewind and save states rest on: records some frames,
// goes back to their start, plays them again with the same input and compares the whole machine after each.
// PSX_RB_SELFCHECK=1 switches it on; verdicts go to standard error.
#pragma once

#include "board/cpu_context.h"

void selfcheck_init(CpuContext* cpu, u32 entry);
void selfcheck_frame();                                   // once a frame, when the pads have been read
void selfcheck_service(CpuContext* cpu, u32 resume_hint); // at a safe point
bool selfcheck_is_waiting();                              // for one
bool selfcheck_in_window();                               // nothing else may touch the machine
bool selfcheck_compares();                                // frames are recorded, or played again
bool selfcheck_is_replaying();                            // the pads are not to be read
int selfcheck_mash_input(u16* buttons);                   // 1 = it plays by itself

// What the interpreter's two files share: the step (interpreter.cpp) and the run loop with its calls
// and polls (interpreter_run.cpp).
#pragma once

#include "board/guest_memory.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include <string.h>

enum InterpCallKind { INTERP_JAL, INTERP_JALR };

// After the delay slot of a JAL or JALR: runs the callee, compiled or nested, or jumps there. As the step
// answers: 0 = the call is over, go on at *next.
int interp_call(CpuContext* ctx, u32 return_address, u32 target, u32* next, InterpCallKind kind);

// Polls for interrupts with the machine standing at `pc`. 1: go on at resume_pc, which is somewhere else now.
int interp_poll(CpuContext* ctx, u32 pc, DirtyResumeSite site);

inline u32 interp_fetch(u32 pc) {
    const u32 physical = pc & 0x1FFFFFFF;
    const u8* from = guest_ram + (physical & guest_ram_mask);
    if (physical >= RAM_BYTES_MAX) {
        if (physical - 0x1FC00000 >= BIOS_ROM_BYTES) return 0xFFFFFFFF; // nothing executable
        from = bios_rom + (physical - 0x1FC00000);
    }
    u32 word;
    memcpy(&word, from, sizeof word);
    return word;
}

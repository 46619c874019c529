// What the processor is doing right now, as far as the rest of the console has to know: devices hold back
// while a handler runs, and every log names the code that it saw at work.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

extern u8 exception_state; // 1 while an exception handler runs
extern i32 poll_depth;     // above 0 inside the slow part of the interrupt poll
extern u8 interp_active;   // a dispatched function runs, interpreted or compiled

extern i32 gen_call_depth; // generated functions on the host stack
extern u8 native_overlay_executing;
extern u32 current_function_pc; // key of the generated function entered last
extern u32 dispatch_key;        // key of the function dispatched last
extern u32 store_pc;            // guest pc of the store being performed

extern u32 game_entry_reached_flag; // the game's own code has started

// 1 while every mode is off that looks at single instructions, loads or polls; compiled code then leaves out
// their bookkeeping. Whoever switches such a mode refreshes it; so do dispatch loops and full polls.
extern u32 plain_timing;
extern u32 plain_stores; // the same for traces of stores

C_LINKAGE_END

// What generated modules and the machine core share: the state of the dispatch loops and of the running
// function.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

extern i32 dispatch_depth; // dispatch loops on the host stack
extern u32 dispatch_key;   // key of the function dispatched last
extern u64 dispatch_count;
extern i32 resume_latch; // a nested loop hands an unfinished pc down to the loop below it
extern u64 resume_latch_sets;
extern u64 resume_latch_clears;
extern u64 redispatch_count; // times the outermost loop took up such a pc

extern i32 gen_call_depth;      // generated functions on the host stack
extern u32 current_function_pc; // key of the generated function entered last
extern i32 generated_code_linked;

C_LINKAGE_END

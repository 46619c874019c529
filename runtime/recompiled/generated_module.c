#include "recompiled/generated_module.h"

i32 dispatch_depth;
u32 dispatch_key;
u64 dispatch_count;
i32 resume_latch;
u64 resume_latch_sets;
u64 resume_latch_clears;
u64 redispatch_count;

i32 gen_call_depth;
u32 current_function_pc;
i32 generated_code_linked;

#include "board/execution.h"
#include "board/clock.h"

HOT_STATE u8 exception_state = 0;
i32 poll_depth;
u8 interp_active;

i32 gen_call_depth;
u8 native_overlay_executing;
u32 current_function_pc;
u32 dispatch_key;
u32 store_pc;

u32 game_entry_reached_flag;

HOT_STATE u32 plain_timing = 0;
HOT_STATE u32 plain_stores = 0;

#include "board/execution.h"
#include "board/clock.h"

HOT_STATE u8 exception_state = 0;
alignas(64) HostNesting host_nesting;
u32 current_function_pc;
u32 dispatch_key;
u32 store_pc;

u32 game_entry_reached_flag;

HOT_STATE u32 plain_timing = 0;
HOT_STATE u32 plain_stores = 0;

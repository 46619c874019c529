#include "board/clock.h"

HOT_STATE u64 cycle_counter = 0;
HOT_STATE u64 next_event_deadline = 0;
HOT_STATE u64 quiet_limit = 0;
HOT_STATE u64 direct_limit = 0;
HOT_STATE u64 call_limit = 0;
HOT_STATE u32 pending_cycles = 0;
HOT_STATE u32 pending_batch_limit = 0;
HOT_STATE u32* external_cycle_accumulator = nullptr;
HOT_STATE i32 in_event_processing = 0;
HOT_STATE i32 conservative_event_step = 0;
HOT_STATE u32 clock_percent = 100;
HOT_STATE i32 clock_percent_remainder = 0;
u64 events_done_cycle;

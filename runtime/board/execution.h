// What the processor is doing right now, as far as the rest of the console has to know: devices hold back
// while a handler runs, and every log names the code that it saw at work.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

// Where the processor is: which code runs, and how deep it is nested on the current host stack. Who runs
// other code notes `running`, one register wide, and puts it back afterwards; code on a stack of its own (a
// handler, a thread's fiber) begins with an empty record.
typedef struct RunningCode {
    u8 exec_context_tag;         // 1 dispatched code, 3 compiled code called from it, or a handler
    u8 interp_active;            // a dispatched function runs, interpreted or compiled
    u8 precise_slice_active;     // interpreted calls are plain jumps while it is set
    u8 native_overlay_executing; // loaded code runs
    u32 native_entry;            // of its function, 0 = none
} RunningCode;
typedef struct HostNesting {
    RunningCode running;
    i32 gen_call_depth;              // generated functions
    i32 dispatch_depth;              // dispatch loops
    i32 mixed_depth;                 // compiled game functions entered from the dispatcher or the interpreter
    i32 poll_depth;                  // above 0 inside the slow part of the interrupt poll
    u32 native_irq_poll_nesting;     // above 0 the idle skip does nothing
    u32 irq_defer_depth;             // loaded functions that the interpreter called: they take no interrupts
    u64 irq_deferred_since;          // guest cycle
    void (*native_flush_hook)(void); // hands over the cycles that the running library has counted
    struct NativeFrame* native_frames; // of the loaded functions that run, the innermost first
} HostNesting;
extern HostNesting host_nesting;

// Members by their own names.
#ifdef __cplusplus
static constexpr u8 &exec_context_tag = host_nesting.running.exec_context_tag,
                    &interp_active = host_nesting.running.interp_active,
                    &precise_slice_active = host_nesting.running.precise_slice_active,
                    &native_overlay_executing = host_nesting.running.native_overlay_executing;
static constexpr auto& native_flush_hook = host_nesting.native_flush_hook;
static constexpr i32 &dispatch_depth = host_nesting.dispatch_depth,
                     &gen_call_depth = host_nesting.gen_call_depth, &mixed_depth = host_nesting.mixed_depth,
                     &poll_depth = host_nesting.poll_depth;
static constexpr u32& native_irq_poll_nesting = host_nesting.native_irq_poll_nesting;
#else
#define gen_call_depth host_nesting.gen_call_depth
#endif

extern u8 exception_state;      // 1 while an exception handler runs
extern u32 current_function_pc; // key of the generated function entered last
extern u32 dispatch_key;        // key of the function dispatched last
extern u32 store_pc;            // guest pc of the store being performed

extern u32 game_entry_reached_flag; // the game's own code has started

// 1 while every mode is off that looks at single instructions, loads or polls; compiled code then leaves out
// their bookkeeping. Whoever switches such a mode refreshes it; so do dispatch loops and full polls.
extern u32 plain_timing;
extern u32 plain_stores; // the same for traces of stores

C_LINKAGE_END

// Runs guest code that has no valid compiled form, one instruction at a time, with the timing and the
// resume_pc protocol of compiled code.
#pragma once

#include "board/cpu_context.h"
#include "board/guest_memory.h"

C_LINKAGE_BEGIN

typedef struct InterpLoadSlot { // the one load whose value has not arrived (kernel and ROM code only)
    u8 pending;
    u8 delay_slot_done;
    u8 reg;
    u32 value;
} InterpLoadSlot;

typedef struct InterpFault { // the last instruction that the interpreter can't run
    u8 raised;
    u32 pc;
    u32 word;
    const char* message;
    u64 count;
} InterpFault;

typedef struct InterpRunFault { // a fault behind the first instruction of a run, for the exit report
    u64 count;
    u32 pc, word;
    const char* message;
    u32 entry, entry_ra, entry_sp;
    u32 instructions;
} InterpRunFault;

extern InterpLoadSlot interp_load_slot;
extern InterpFault interp_fault;
extern InterpRunFault interp_run_fault;
extern u64 interp_instruction_count;
extern u64 interp_last_poll_count; // interp_instruction_count at the last poll of a run
// One bit per word and per page of RAM that the interpreter has executed since it was last written.
extern u32 executed_word_bitmap[RAM_BYTES_MAX / 4 / 32];
extern u32 executed_page_bitmap[RAM_BYTES_MAX / 4096 / 32];

// Executes `word`, the instruction at `pc`. 0: go on at *next. 1: control moved (the new pc is in resume_pc)
// or interp_fault was raised.
int psx_interp_step(CpuContext* ctx, u32 pc, u32 word, u32* next);
void psx_interp_delay_slot(CpuContext* ctx, u32 pc);
int mips_word_executable(u32 word);
void interp_forget_decoded(void); // due when other instructions are hooked

// Interprets from `entry` until code that need not be interpreted, `stop` (0 = none) or an interrupt takes
// over; where to go on is in resume_pc. 0: the very first instruction can't run.
int interp_run(CpuContext* ctx, u32 entry, u32 stop);
// Writes the load under way into its register; due whenever interpreted code is left.
void interp_commit_load(CpuContext* ctx);

// The last calls through a register whose instruction lies in [low, high); nothing is traced until somebody
// sets that window.
typedef struct InterpCallState {
    u32 resume_pc, ra, sp, s0, s3;
} InterpCallState;
typedef struct InterpCallRecord {
    u64 sequence, cycle;
    u32 frame, caller, target;
    InterpCallState before, after;
    u64 dispatches, interpreter_runs, polls; // during the call
    u32 outcome;                             // 0 = not back yet; InterpCallOutcome
    u32 v0, dispatch_key;
    i32 resume_latch, rfe_seen;
    u32 exception_result, exception_state;
} InterpCallRecord;
enum InterpCallOutcome {
    CALL_PLAIN_JUMP = 1, // while a run is verified, or a slice is interpreted
    CALL_COMPILED = 2,   // and for this and the next: a latched pc, a pc left, another ra or sp, returned
    CALL_OVERLAY = 7,
    CALL_NESTED = 11, // a latched pc, a pc left, returned
    CALL_JUMP = 14,   // the callee is interpreted
    CALL_MOVED = 256  // beside it: the poll at the return went elsewhere
};
void interp_call_trace_set(u32 low, u32 high);
u64 interp_call_trace_count(void);
const InterpCallRecord* interp_call_trace_record(u64 sequence); // null when it is gone

// Runs `target` natively when it is an exact, unchanged entry of the compiled game module.
int psx_interp_call_compiled(CpuContext* ctx, u32 target);

C_LINKAGE_END

// Precise mode: a compiled block in which an interrupt can become due is interpreted instead, so that the
// interrupt lands at its exact instruction. And the tape of bus accesses with which one piece of guest code
// is run twice, once recording the devices' answers and once replaying and comparing them.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 precise_slice_enabled;
extern i32 precise_slice_active; // interpreted calls are plain jumps while it is set

// 0 = run the compiled block; 1 = it has been run here, resume_pc holds where to go on.
int psx_precise_slice(CpuContext* ctx, u32 block_pc, u32 instructions, int force);

enum SliceExit { SLICE_DISPATCHABLE = 1, SLICE_FAULT, SLICE_RESUME_LATCH, SLICE_LIMIT };

typedef struct PreciseSliceStats {
    u64 slices, interrupts;
    u32 entry_pc;
    struct {
        u32 pc, i_stat, i_mask, sr;
    } last_poll;
    u32 exit_pc, exit_reason, iterations;
    i32 exit_dispatchable;
} PreciseSliceStats;
extern PreciseSliceStats precise_slice_stats;

enum ShadowState { SHADOW_OFF, SHADOW_RECORD, SHADOW_REPLAY };
enum ShadowAccess { SHADOW_READ, SHADOW_WRITE };

extern i32 shadow_state;
extern i32 shadow_replay_active; // cycles take the stepped path, interpreted instructions charge none

// One bus access: recorded, or taken from the tape. Returns the value read (0 where the tape has another
// access).
u32 shadow_tape_io(int access, u32 address, u32 size, u32 value);

int shadow_record_begin(void);
int shadow_record_end(u32* count, int* mark);
void shadow_record_abort(void);
void shadow_mark(void);
int shadow_replay_begin(void);

typedef struct ShadowMismatch {
    u32 kind; // 0 none, 1 read order, 2 write order, 3 write value
    u32 block_pc, address;
    u32 seen, expected;
} ShadowMismatch;

int shadow_replay_end(u32* position, ShadowMismatch* mismatch);
void shadow_reset(void);
i32 shadow_suppress_push(void);
i32 shadow_suppress_pop(void);

// Around a compiled game function that the dispatcher or the interpreter calls.
void shadow_segment_enter(u32 target);
void shadow_segment_leave(u32 target);
void shadow_segment_window_set(u32 first_frame, u32 last_frame);
void shadow_block_window_set(u32 first_frame, u32 last_frame);
u32 shadow_segment_report(char* buffer, u32 size);
u32 shadow_block_report(char* buffer, u32 size);

C_LINKAGE_END

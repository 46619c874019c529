// The tape of bus accesses with which one piece of guest code is run twice: once recording the devices'
// answers, once replaying and comparing them.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum ShadowState { SHADOW_OFF, SHADOW_RECORD, SHADOW_REPLAY };
enum ShadowAccess { SHADOW_READ, SHADOW_WRITE };

extern i32 shadow_state;
extern i32 shadow_replay_active; // cycles count on the replay's own clock, if there is one

// One bus access: recorded, or taken from the tape. Returns the value read (0 where the tape
// has another access).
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

int shadow_replay_astray(void); // it has left the tape
int shadow_replay_end(u32* position, ShadowMismatch* mismatch);
void shadow_reset(void);

// Around a compiled game function that the dispatcher or the interpreter calls.
void shadow_segment_enter(u32 target);
void shadow_segment_leave(u32 target);
void shadow_segment_window_set(u32 first_frame, u32 last_frame);
int shadow_segment_window_open(void);
void shadow_block_window_set(u32 first_frame, u32 last_frame);
u32 shadow_segment_report(char* buffer, u32 size);
u32 shadow_block_report(char* buffer, u32 size);

C_LINKAGE_END

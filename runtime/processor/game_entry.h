// Called before every dispatched guest function: notices that the game's executable has started, and keeps
// the entry, stack-switch and function traces. Also counts code reached through another segment than it
// was compiled for.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"
#include "board/execution.h"

C_LINKAGE_BEGIN

enum SegmentMissKind { SEGMENT_MISS_GAME, SEGMENT_MISS_BIOS };

extern u32 game_entry_address; // physical; 0 = none

void psx_function_entry_hook(CpuContext* ctx, u32 pc);
int function_entries_traced(void); // each is written down, so the hook can't be left out
void game_entry_check(CpuContext* ctx, u32 pc);
void set_game_entry_address(u32 address);
int game_entry_reached(void);
int set_game_entry_reached(int flag);

typedef struct SegmentMissRecord {
    u64 sequence;
    u32 from, to;
    u32 ra, sp;
    u32 frame, kind;
} SegmentMissRecord;

void segment_miss_record(u32 from, u32 to, u32 ra, u32 sp, u32 frame, u32 kind);
void segment_miss_check(u32 target, int (*lookup)(u32 address), u32 ra, u32 sp, u32 frame);
u64 segment_miss_total(void);
u32 segment_miss_unique(void);
const SegmentMissRecord* segment_miss_get(u64 sequence);
const char* segment_miss_kind_name(u32 kind);
u32 segment_miss_top(u32* from, u32* to, u64* count, u32* kind, u32 capacity);
u32 segment_miss_frame(void);
u64 psx_guest_time_now(void);

typedef struct EntryTraceRecord {
    u64 cycle;
    u32 pc, ra, sp;
} __attribute__((aligned(32))) EntryTraceRecord; // generated code finds its place with a shift

typedef struct StackSwitchRecord {
    u64 sequence;
    u64 cycle;
    u32 old_sp, new_sp;
    u32 pc, ra;
    u32 thread; // address of its control block
    u32 frame;
} StackSwitchRecord;

u32 stack_switch_copy(StackSwitchRecord* out, u32 max); // the newest, oldest first

typedef struct FunctionEntryTraceRecord {
    u32 frame, pc, ra;
    u32 a0, a1, a2, a3;
    u32 s3, sp;
} FunctionEntryTraceRecord;

extern u32 last_function_sp; // of the function before
extern u8 fntrace_freeze;
u64 fntrace_seq(void);
const FunctionEntryTraceRecord* fntrace_record(u64 sequence);
int fntrace_filter_set(i32 value); // -1 traces all, 0 clears, else adds an address
void fntrace_filter_clear(void);
u32 fntrace_filter_count(void);
u32 fntrace_filter_get(u32 index);
void fntrace_reset(void);

C_LINKAGE_END

// What the hook writes for every function; others do it themselves where nothing else is to do.
enum { ENTRIES_TRACED = 128 };
#ifdef __cplusplus
#include "base/trace_ring.h"
extern TraceRing<EntryTraceRecord, ENTRIES_TRACED> entry_trace;
#else
extern struct {
    EntryTraceRecord records[ENTRIES_TRACED];
    u64 sequence;
} entry_trace;
#endif

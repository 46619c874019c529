// Small counters for the exit report: dispatches to unknown addresses, entries of two hot addresses per
// frame, and crossings between the interpreter and compiled code.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

typedef struct UnknownDispatchRecord {
    u64 sequence;
    u32 target;
    u32 physical;
    u32 ra, a0, a1;
    u32 frame;
} UnknownDispatchRecord;

void unknown_dispatch_note(u32 target, u32 physical, u32 ra, u32 a0, u32 a1);
void unknown_dispatch_record_get(UnknownDispatchRecord* out, u64 index);
u64 unknown_dispatch_count(void);

typedef struct PerFrameCounter {
    struct {
        u32 frame, count;
        u64 cycle;
    } history[32];
    u64 history_length;
    u32 current_count;
    u32 current_frame; // 0xFFFFFFFF = none yet
    u32 max_per_frame;
} PerFrameCounter;

extern PerFrameCounter reentry_interp_8001A954;
extern PerFrameCounter dispatch_8001A954;
extern PerFrameCounter dispatch_80046264;

void per_frame_count(PerFrameCounter* counter);
int frame_counter_json(char* buffer, int size, const char* name, const PerFrameCounter* counter);
int reentry_counters_json(char* buffer, int size);

void xprobe_record_crossing(CpuContext* ctx, u32 target, u32 source, int phase); // 0 before, 1 after
int xprobe_is_watched(u32 address);
void xprobe_set_watch(const char* text);
int xprobe_watch_get(int index, u32* address);
int xprobe_watch_count(void);
void xprobe_set_thresholds(i32 crossings, i32 stack_kb, i32 warmup);
int xprobe_json(char* buffer, int size);

// Two host-table slots of compiled BIOS modules: they do nothing.
void psx_hook_noop_a(void);
void psx_hook_noop_b(void);

C_LINKAGE_END

// Traces for comparing two runs: guest thread events with watched words, device interrupts, and two always-on
// tables of thread switches and unexpected returns. Armed by PSX_PARITY_TRACE and PSX_DEVTRACE.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

enum ThreadTraceKind { THREAD_DISPATCH = 0, THREAD_YIELD = 3, THREAD_TRIGGER = 6 };
enum { THREAD_TRACE_WATCHES = 6 };

typedef struct ThreadTraceRecord {
    u64 sequence;
    u32 frame;
    u32 kind;
    u64 cycle;
    u32 current_tcb;
    u32 pc, ra, sp;
    u32 tcb_resume_pc, tcb_status;
    u32 argument;
    u32 watch_values[THREAD_TRACE_WATCHES];
    u32 hit_values[THREAD_TRACE_WATCHES]; // pc of the last store that touched the watched word
    u64 hit_cycles[THREAD_TRACE_WATCHES];
    u32 hit_frames[THREAD_TRACE_WATCHES];
    u32 hit_tcbs[THREAD_TRACE_WATCHES];
} ThreadTraceRecord;

typedef struct IrqTraceRecord {
    u64 sequence;
    u64 cycle;
    u32 frame;
    u32 kind; // interrupt line
    u32 value;
} IrqTraceRecord;

typedef struct TcbOpRecord {
    u32 sequence;
    u32 frame;
    u8 operation; // 0 save, 1 restore
    u32 tcb, resume_pc, sp, ra, sr, epc;
} TcbOpRecord;

typedef struct EntryPair {
    u32 key_a, key_b;
    u32 first_value, second_value;
    u64 hits;
    u32 first_frame;
    u8 used;
} EntryPair;

extern u32 thread_trace_enabled;
extern u32 irq_trace_enabled;

void thread_trace_arm(u32 tcb, u32 trigger, u32 resume_pc_offset, u32 second_offset, const u32* watches,
                      int count);
void thread_trace_record(u32 kind, u32 pc, u32 ra, u32 sp, u32 argument, u32 (*read)(u32));
void thread_trace_watch_hit(u32 address, u32 length, u32 pc);
void thread_trace_reset(void);
u32 thread_trace_copy(ThreadTraceRecord* out, u32 max);
void thread_trace_enable(int on);
int thread_trace_stopped(void);
u64 thread_trace_sequence(void);
const char* thread_trace_kind_name(u32 kind);

void irq_trace_record(u32 kind, u32 value);
void irq_trace_reset(void);
u32 irq_trace_copy(IrqTraceRecord* out, u32 max);
void irq_trace_enable(int on);
u64 irq_trace_sequence(void);
const char* irq_trace_kind_name(u32 kind);

// Reads the two switches and arms what they ask for; called once before the guest starts.
void trace_rings_arm_from_environment(void);

void tcb_op_note(u32 operation, u32 tcb, u32 resume_pc, const CpuContext* ctx);
u32 tcb_op_copy(TcbOpRecord* out, u32 max);
void entry_pair_note(u32 a, u32 first_value, u32 b, u32 second_value);
const EntryPair* entry_pair_slot(u32 index); // null past the end

C_LINKAGE_END

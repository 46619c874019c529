// Checks compiled overlay code against the interpreter while the game is played: the interpreter runs the
// call for good, then the compiled function runs it again from the same start, with the bus accesses from a
// tape. What differs keeps the function out of use.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

typedef enum OverlayDiffAnswer {
    OVERLAY_DIFF_RUN,
    OVERLAY_DIFF_INTERPRET,
    OVERLAY_DIFF_HANDLED
} OverlayDiffAnswer;

// What to do with a valid candidate while the comparison is switched on; HANDLED: it was compared.
OverlayDiffAnswer overlay_diff_call(CpuContext* ctx, u32 target, i32 candidate, int interior);
int overlay_diff_running(void);
i32 overlay_diff_replayed(void); // the candidate that is replayed, -1 = none
// In the place of every poll of replayed code: a replay that has gone astray ends here.
void overlay_diff_poll(void);

int native_overlay_set_diff_mode(int on);
void native_overlay_shadow_stats(u64* calls, u64* divergences, u32* first_address); // any may be null

extern void* native_overlay_frame; // set while replayed code runs natively
extern u8 native_switch_request;   // which has asked for another thread
extern u8 native_switch_pending;
int native_shadow_request_escape(void); // 1 = replayed code runs, and unwinds now

// Around guest control that leaves running code by a long jump: the comparison is given up.
void native_overlay_escape(void);
void native_overlay_unwind_check(u64 stack_mark);

enum OverlayDivergenceKind {
    DIVERGED_RESUME_PC = 1,
    DIVERGED_REGISTER,
    DIVERGED_HI,
    DIVERGED_LO,
    DIVERGED_COP0,
    DIVERGED_GTE_DATA,
    DIVERGED_GTE_CONTROL,
    DIVERGED_HILO_TIME,
    DIVERGED_GTE_TIME,
    DIVERGED_LOAD_COUNTDOWN,
    DIVERGED_LOAD_OVERLAP,
    DIVERGED_LAST_LOAD,
    DIVERGED_PENDING_LOAD,
    DIVERGED_LOAD_LATENCY,
    DIVERGED_CYCLES,
    DIVERGED_ACCESSES, // another order, address or value on the bus
    DIVERGED_THREAD_SWITCH = 18,
};

typedef struct OverlayDivergence {
    u64 sequence;
    u32 address;
    i32 kind, index;
    u32 native, interpreted; // the differing values
    u64 cycles_native, cycles_interpreted;
    u32 tape_length, tape_replayed;
    i32 tape_kind;
    u32 tape_pc, tape_address, tape_expected, tape_actual;
} OverlayDivergence;

enum { OVERLAY_DIVERGENCES_MAX = 512 };

extern struct OverlayDiffStats {
    u64 calls, divergences, skipped_device, interior_gated;
    u32 escapes, escapes_native;
    u32 record_count;
    OverlayDivergence records[OVERLAY_DIVERGENCES_MAX];
    u32 first_address; // of the run's first divergence, with the registers of both sides
    u32 first_native[34], first_interpreted[34];
} overlay_diff_stats;

C_LINKAGE_END

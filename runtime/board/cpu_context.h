// The state of the emulated R3000A. Separately compiled modules read it at fixed places, so every field
// keeps its offset; save states store the first 524 bytes (gpr to gte_ctrl).
#pragma once

#include "base/types.h"
#include <stddef.h>

C_LINKAGE_BEGIN

enum { COP0_BADVADDR = 8, COP0_SR = 12, COP0_CAUSE = 13, COP0_EPC = 14, GTE_FLAG = 31, NO_LOAD_REG = 32 };

enum {
    SR_IEC = 1u << 0,            // interrupts enabled
    SR_IM2 = 1u << 10,           // the interrupt controller's line is let through
    SR_ISOLATE_CACHE = 1u << 16, // stores reach the instruction cache only
    SR_BEV = 1u << 22,           // exceptions enter the ROM, at 0xBFC00180
    CAUSE_IP2 = 1u << 10,        // the interrupt controller asks
    CAUSE_SOFTWARE = 0x300,      // the two interrupts that software sets
};

typedef struct CpuContext {
    u32 gpr[32];
    u32 resume_pc; // into a generated function: entry label (0 = top); out of it: next guest pc (0 = none)
    u32 hi, lo;
    u32 cop0[32];
    u32 gte_data[32];
    u32 gte_ctrl[32];
    u32 reserved;
    u32 (*read32)(u32 address);
    void (*write32)(u32 address, u32 value);
    u32 (*read16)(u32 address);
    void (*write16)(u32 address, u32 value);
    u32 (*read8)(u32 address);
    void (*write8)(u32 address, u32 value);
    u64 hilo_ready_cycle;
    u64 gte_free_cycle;
    u8 load_countdown[33]; // overlap cycles left per register; element 32 is a sink
    u8 load_overlap_reg;   // its countdown absorbs instruction cycles; 0 = none
    u8 last_load_reg;      // NO_LOAD_REG = none
    u8 pending_load_reg;   // NO_LOAD_REG = none
    u32 load_latency;
} CpuContext;

#define CPU_CONTEXT_SAVED_BYTES offsetof(CpuContext, reserved)

#ifdef __cplusplus
static_assert(sizeof(CpuContext) == 632 && CPU_CONTEXT_SAVED_BYTES == 524);
static_assert(offsetof(CpuContext, read32) == 528 && offsetof(CpuContext, load_countdown) == 592 &&
              offsetof(CpuContext, load_latency) == 628);
#endif

// The one context of the run; null until start-up has made it.
extern CpuContext* current_ctx;

// The load-delay bytes as they are while no load is under way.
void cpu_context_idle_loads(CpuContext* ctx);

C_LINKAGE_END

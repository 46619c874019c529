// Where the R3000A waits beyond its one cycle an instruction: multiplier, GTE and instruction cache.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

enum { ICACHE_WORDS = 1024, DIVIDE_LATENCY = 37 };

extern u32 icache_tags[ICACHE_WORDS]; // a word is cached when its tag is the fetch pc
extern i32 icache_enabled;            // -1 until PSX_ICACHE is read

u32 mult_latency_signed(i32 x);
u32 mult_latency_unsigned(u32 x);
u64 psx_hilo_busy(CpuContext* ctx, u32 cycles);
void psx_hilo_stall(CpuContext* ctx);
u64 psx_gte_busy(CpuContext* ctx, u32 cycles);
void psx_gte_stall(CpuContext* ctx);
void psx_gte_stall_move(CpuContext* ctx, u32 target_register);
u32 gte_op_cost(u32 command);

void psx_icache_fetch(CpuContext* ctx, u32 pc);
void psx_icache_fetch_call(CpuContext* ctx, u32 pc);
void psx_icache_fetch_abi(CpuContext* ctx, u32 pc);
void icache_reset(void);
void icache_note_store(u32 cache_control_word, u32 address, u32 value);

void icache_tags_snapshot(void);
void icache_tags_use_snapshot(void);
void icache_tags_restore(void);
void icache_tags_discard(void);

C_LINKAGE_END

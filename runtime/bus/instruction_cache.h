// The instruction cache, as far as it takes time: a fetch that misses waits for the line.
#pragma once

#include "board/cpu_context.h"

C_LINKAGE_BEGIN

enum { ICACHE_WORDS = 1024 };

extern u32 icache_tags[ICACHE_WORDS]; // a word is cached when its tag is the fetch pc
extern i32 icache_enabled;            // -1 until PSX_ICACHE is read

void psx_icache_fetch(CpuContext* ctx, u32 pc);
u32 icache_fill(u32 pc); // fetches the line from that word on; how many cycles it takes
void psx_icache_fetch_abi(CpuContext* ctx, u32 pc);
void icache_reset(void);
void icache_note_store(u32 cache_control_word, u32 address, u32 value);

void icache_tags_snapshot(void);
void icache_tags_use_snapshot(void);
void icache_tags_restore(void);
void icache_tags_discard(void);

C_LINKAGE_END

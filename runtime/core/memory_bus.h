// Every guest access that takes no compiled fast path: translates the address and reaches memory or a device.
// CPU, DMA, exception delivery and host tools all go through these functions.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

u32 psx_read32(u32 address);
u32 psx_read16(u32 address);
u32 psx_read8(u32 address);
void psx_write32(u32 address, u32 value);
void psx_write16(u32 address, u32 value);
void psx_write8(u32 address, u32 value);

// The plain writes with cache isolation ignored.
void psx_write32_direct(u32 address, u32 value);
void psx_write16_direct(u32 address, u32 value);
void psx_write8_direct(u32 address, u32 value);

extern u32 cache_control; // 0xFFFE0130
extern u32 memory_control[16];
extern u32 ram_size_register;
extern u32* sr_word_ptr;
extern i32 isolation_bypass_depth; // above 0: SR's isolate-cache bit is ignored
extern u8 bus_reentry_flag;
extern u32 store_pc; // guest pc of the store being performed
extern u64 guest_store_count;
extern u64 io_access_count;
extern u64 unmapped_io_reads;
extern u64 unmapped_io_writes;

void sr_word_ptr_set(u32* word);
u32 sr_word_get(void);

C_LINKAGE_END

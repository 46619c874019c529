// Guest addresses: the same memory shows through three segments, and small RAM repeats within its first 8 MB.
#pragma once

#include "board/guest_memory.h"

enum : u32 { KERNEL_END = 0x10000 }; // the BIOS kernel owns the RAM below; games load behind it

// For main RAM the first of its mirrors.
inline u32 physical_address(u32 address) {
    const u32 physical = address & 0x1FFFFFFF;
    return physical < RAM_BYTES_MAX ? physical & guest_ram_mask : physical;
}

inline bool same_place(u32 a, u32 b) { return ((a ^ b) & 0x1FFFFFFF) == 0; }

/*
 * Grows a stretch of unguarded blocks around the one that holds the address, up to 16 below and 15
 * above, and publishes it.
 */
#include "bus/quiet_stack.h"

#include "board/clock.h"
#include "board/execution.h"
#include "board/guest_memory.h"
#include "bus/memory_bus.h"

HOT_STATE u32 quiet_stack = 0;
HOT_STATE u32 quiet_stack_words = 0;
HOT_STATE u8* quiet_stack_place = nullptr;

void find_quiet_stack(u32 address) {
    constexpr u32 blocks_around = 16, block_bytes = 1 << GUARD_SHIFT;
    const u32 physical = address & guest_ram_mask, own = physical >> GUARD_SHIFT;
    const bool at_its_end =
        quiet_stack_words && address - quiet_stack < 4 * quiet_stack_words + STACK_ROW_BYTES;
    if (at_its_end || !plain_stores || address & 0x5F800000 || guarded_blocks[own]) return;
    u32 first = own, end = own + 1;
    while (first && own - first < blocks_around && !guarded_blocks[first - 1]) first--;
    while (end < guest_ram_size >> GUARD_SHIFT && end - own < blocks_around && !guarded_blocks[end]) end++;
    quiet_stack = address - physical + first * block_bytes;
    // The last 512 bytes are left out so that a row begun at any counted word ends inside. A lone
    // block gives 0, not known.
    quiet_stack_words = ((end - first) * block_bytes - STACK_ROW_BYTES) / 4;
    quiet_stack_place = guest_ram + first * block_bytes;
}

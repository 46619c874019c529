// Writes for host tools: memory at once, devices only where a value does no harm.
#include "board/cpu_context.h"
#include "board/guest_memory.h"
#include "bus/dma.h"
#include "bus/memory_bus.h"
#include "gpu/gpu.h"
#include <algorithm>
#include <bitset>
#include <memory>
#include <new>
#include <vector>

u64 guest_poke_refusals[6];

// Pages of the enhancement memory, the first arena's first.
static constexpr u32 PAGE = sizeof PokedPage::before, FIRST_PAGES = ENHANCEMENT_BYTES_1 / PAGE;
static std::vector<std::unique_ptr<PokedPage>> journal;
static std::bitset<FIRST_PAGES + ENHANCEMENT_BYTES_2 / PAGE> in_journal;

const PokedPage* guest_poke_journal(u32 index) {
    return index < journal.size() ? journal[index].get() : nullptr;
}

// False: there is no memory left for it.
static bool remember_page(const u8* page, u32 number) {
    if (in_journal[number]) return true;
    try {
        journal.reserve(in_journal.size()); // it stays in its place for the thread that may be reading it
        journal.push_back(std::make_unique<PokedPage>());
    } catch (const std::bad_alloc&) {
        return false;
    }
    journal.back()->number = number;
    std::copy_n(page, PAGE, journal.back()->before);
    return in_journal[number] = true;
}

enum : int {
    POKE_DONE = -1,
    REFUSED_SPU,
    REFUSED_CDROM,
    REFUSED_TIMER,
    REFUSED_DMA,
    REFUSED_GPU,
    REFUSED_PLACE
};

static void poke_memory(u8* memory, u32 size, u32 offset, u32 value, u32 count) {
    count = std::min(count, size - offset);
    for (u32 i = 0; i < count; i++) memory[offset + i] = (u8)(value >> 8 * i);
}

static int poke_register(const PokeContext* poke, u32 physical, u32 value, u32 count) {
    const auto within = [=](u32 start, u32 size) { return physical - start < size; };
    if (within(PORT_GP0, 8)) {
        const u32 command = value >> 24;
        const int allowed = count == 4 && (physical == PORT_GP0 ||
                                           (physical == PORT_GP1 && (command == 4 || command == 0x10)));
        if (!allowed) return REFUSED_GPU;
    } else if (within(0x1F801080, 0x80)) {
        const int channel2 = within(0x1F8010A0, 16), channel6 = within(0x1F8010E0, 16),
                  control = within(0x1F8010F0, 8);
        if (!channel2 && !channel6 && !control) return REFUSED_DMA;
    } else if (within(0x1F801C00, 0x400)) {
        return REFUSED_SPU;
    } else if (within(0x1F801800, 4)) {
        return REFUSED_CDROM;
    } else if (within(0x1F801100, 0x30)) {
        return REFUSED_TIMER;
    } else if (!within(0x1F801070, 8)) {
        return REFUSED_PLACE;
    }
    poke->io_write(physical, value, count);
    return POKE_DONE;
}

int guest_poke_bytes(const PokeContext* poke, u32 address, u32 value, u32 count) {
    if (address >= 0xC0000000) return REFUSED_PLACE;
    if (poke->isolated) return POKE_DONE;
    const u32 physical = address & 0x1FFFFFFF;
    const u32 offset = physical < RAM_BYTES_MAX ? physical & guest_ram_mask : physical;
    if (offset < poke->ram_size)
        poke_memory(poke->ram, poke->ram_size, offset, value, count);
    else if (physical - 0x1F800000 < poke->scratchpad_size)
        poke_memory(poke->scratchpad, poke->scratchpad_size, physical - 0x1F800000, value, count);
    else
        return poke_register(poke, physical, value, count);
    return POKE_DONE;
}

static int poke_arena(u8* memory, u32 used, u32 offset, u32 value, u32 count) {
    const u32 last = std::min(offset + count, used) - 1;
    const u32 first_number = memory == enhancement_memory_1 ? 0 : FIRST_PAGES;
    for (u32 page = offset / PAGE; page <= last / PAGE; page++)
        if (!remember_page(memory + page * PAGE, first_number + page)) return 0;
    poke_memory(memory, used, offset, value, count);
    return 1;
}

int guest_poke(u32 address, u32 value, u32 size) {
    const int isolated =
        (sr_word_get() & SR_ISOLATE_CACHE) && dma_active_depth == 0 && isolation_bypass_depth == 0;
    const u32 physical = address & 0x1FFFFFFF;
    if (address < 0xC0000000 && physical - 0x800000 < enhancement_memory_len2)
        return poke_arena(enhancement_memory_2, enhancement_memory_len2, physical - 0x800000, value, size);
    if (address < 0xC0000000 && physical - 0x1F000000 < enhancement_memory_len1)
        return poke_arena(enhancement_memory_1, enhancement_memory_len1, physical - 0x1F000000, value, size);
    const PokeContext poke = {guest_ram,        guest_ram_size, scratchpad,
                              SCRATCHPAD_BYTES, (u32)isolated,  io_write_sized};
    const int refusal = guest_poke_bytes(&poke, address, value, size);
    if (refusal >= 0) guest_poke_refusals[refusal]++;
    return refusal < 0;
}

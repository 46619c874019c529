// An access goes: tape and observer (rarely on), address translation, then RAM, another memory or a device.
// Stores into RAM are reported to the code guards before the bytes change.
#include "bus/memory_bus.h"
#include "board/bios.h"
#include "board/cpu_context.h"
#include "board/trace_rings.h"
#include "bus/bus_watch.h"
#include "bus/capture.h"
#include "bus/dma.h"
#include "bus/instruction_cache.h"
#include "bus/shadow_tape.h"
#include <stdlib.h>
#include <string.h>

// Carries guest loads and stores of all widths through one set of templates, where sizeof(T)
// switches on the steps meant for certain widths only. read and write test a single combined flag
// and go straight to load and store, or through the observed versions, which add the tape and the
// listener around the same calls. RAM is settled first; the elsewhere functions sort out the rest
// by address. Who is storing matters too: store_pc, the DMA depth, the exception state and the
// isolation bypass decide whether a store is filtered, recorded, or kept from RAM.
enum : u32 {
    KSEG2 = 0xC0000000,
    CACHE_CONTROL = 0xFFFE0130,
    EXPANSION_1 = 0x1F000000,
    SCRATCHPAD = 0x1F800000,
    IO_START = 0x1F801000,
    IO_END = 0x1F804000,
    ROM = 0x1FC00000,
};

u32 cache_control;
u32 memory_control[16];
u32 ram_size_register;
// Null until someone sets it; sr_word_get then answers 0, which means a cache that isn't isolated.
u32* sr_word_ptr;
i32 isolation_bypass_depth;
u8 bus_reentry_flag;
u64 guest_store_count;
u64 kseg2_reads, kseg2_writes;
u8 guarded_blocks[RAM_BYTES_MAX >> GUARD_SHIFT];

static void nobody_watches(u32, u32, u32) {}
// Starts as a function that does nothing, so store calls it without a null check. A replacement
// must never be null; the same goes for block_loaded.
void (*guarded_store)(u32 physical, u32 bytes, u32 value) = nobody_watches;
static void nobody_knows_code(u32, u32) {}
void (*block_loaded)(u32 physical, u32 bytes) = nobody_knows_code;

void sr_word_ptr_set(u32* word) { sr_word_ptr = word; }
u32 sr_word_get() { return sr_word_ptr ? *sr_word_ptr : 0; }

// Isolation concerns the CPU's own stores. DMA still reaches RAM meanwhile, and so do the direct
// writes, which raise the bypass depth.
static int cache_isolated() {
    return (sr_word_get() & SR_ISOLATE_CACHE) && dma_active_depth == 0 && isolation_bypass_depth == 0;
}

// memcpy keeps unaligned guest addresses legal on the host. Bytes are taken in host order, so
// guest and host must agree on it.
template <typename T> static T host_load(const u8* from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

template <typename T> static void host_store(u8* to, u32 value) {
    // Narrowed first, so that the bytes copied are the low ones.
    const T narrow = (T)value;
    memcpy(to, &narrow, sizeof narrow);
}

// An enhancement arena when the whole access lies in its used part, else null.
static u8* arena_at(u32 physical, u32 width) {
    // The end of the access is checked, not just its start: with 0x1000 bytes in use, a word at
    // offset 0xFFC passes and one at 0xFFE doesn't.
    if (physical - 0x800000 < 0x800000 && physical - 0x800000 + width <= enhancement_memory_len2)
        return enhancement_memory_2 + (physical - 0x800000);
    // The lower bound is needed: a word two bytes below the start would give -2 + 4 = 2 and pass
    // the length test.
    if (physical >= EXPANSION_1 && physical - EXPANSION_1 + width <= enhancement_memory_len1)
        return enhancement_memory_1 + (physical - EXPANSION_1);
    return nullptr;
}

static u32 io_read(u32 address, u32 width) {
    return width == 4 ? io_read32(address) : width == 2 ? io_read16(address) : io_read8(address);
}

void io_write_sized(u32 address, u32 value, u32 width) {
    if (width == 4)
        io_write32(address, value);
    else if (width == 2)
        io_write16(address, value);
    else
        io_write8(address, value);
}

// Everything that isn't main RAM.
template <typename T> static T load_elsewhere(u32 address) {
    // Has to come before the mask, which would fold 0xFFFE0130 to 0x1FFE0130 and lose the
    // difference. Only a word read reaches the cache control register; other reads up here are
    // counted and give 0.
    if (address >= KSEG2) {
        if (sizeof(T) == 4 && address == CACHE_CONTROL) return (T)cache_control;
        kseg2_reads++;
        return 0;
    }
    const u32 physical = address & 0x1FFFFFFF;
    // Arenas are asked first, so a used arena in the expansion area hides the all-ones answer
    // below.
    if (const u8* arena = arena_at(physical, sizeof(T))) return host_load<T>(arena);
    if (physical - SCRATCHPAD < SCRATCHPAD_BYTES) return host_load<T>(scratchpad + (physical - SCRATCHPAD));
    if (physical - IO_START < IO_END - IO_START) return (T)io_read(physical, sizeof(T));
    if (physical - ROM < BIOS_ROM_BYTES) return host_load<T>(bios_rom + (physical - ROM));
    if (physical - EXPANSION_1 < SCRATCHPAD - EXPANSION_1) return (T)~0u; // nothing plugged in
    return 0;
}

// The mask folds mirrors onto the installed RAM: with 2 MB, 0x80200010 reads offset 0x10. The
// KSEG2 test is needed because 0xC0000000 would otherwise mask to 0 and look like RAM.
template <typename T> static T load(u32 address) {
    const u32 physical = address & 0x1FFFFFFF;
    if (physical < RAM_BYTES_MAX && address < KSEG2)
        return host_load<T>(guest_ram + (physical & guest_ram_mask));
    return load_elsewhere<T>(address);
}

// While the tape records, an outermost access of running code is on it; the poll, DMA and exception handlers
// happen anew at the replay.
static int on_tape() {
    return shadow_state == SHADOW_RECORD && !bus_reentry_flag && poll_depth == 0 && dma_active_depth == 0;
}

template <typename T> __attribute__((noinline)) static T observed_load(u32 address) {
    // At a replay the tape alone answers; neither memory nor a device is touched, so reads with
    // side effects don't happen twice.
    if (shadow_state == SHADOW_REPLAY) return (T)shadow_tape_io(SHADOW_READ, address, sizeof(T), 0);
    if (sizeof(T) > 1 && datashard_recording && dma_active_depth == 0 && exception_state == 0)
        bus_listener->read(address);
    if (!on_tape()) return load<T>(address);
    // A device read can cause further bus accesses. The flag keeps those off the tape, which holds
    // only the outermost one.
    bus_reentry_flag = 1;
    const T value = load<T>(address);
    bus_reentry_flag = 0;
    // Recorded after the load, since the value isn't known earlier.
    if (!exception_state) shadow_tape_io(SHADOW_READ, address, sizeof(T), value);
    return value;
}

template <typename T> static u32 read(u32 address) {
    // One test covers both rare cases and keeps the common path short; it relies on 0 meaning off
    // for both. The result is zero-extended to 32 bits.
    if (__builtin_expect(shadow_state | datashard_recording, 0)) return observed_load<T>(address);
    return load<T>(address);
}

u32 psx_read32(u32 address) { return read<u32>(address); }
u32 psx_read16(u32 address) { return read<u16>(address); }
u32 psx_read8(u32 address) { return read<u8>(address); }

// The instruction in RAM at `site` is the one that the image has at `rom_address`, and it is storing now.
static int bios_site_intact(u32 site, u32 rom_address) {
    enum : u32 { SCPH1001_CRC = 0x37157331 };
    const u32 physical = site & 0x1FFFFFFF;
    // The cheap comparison with store_pc fails first for nearly every store. The checksum ties the
    // ROM address to one known image, and the upper bound keeps the four bytes within 8 MB. The
    // site is compared with its segment bits, so the same code run through another segment doesn't
    // match.
    return store_pc == site && psx_bios_image.info.crc32 == SCPH1001_CRC && physical <= 0x7FFFFC &&
           host_load<u32>(guest_ram + physical) == host_load<u32>(bios_rom + (rom_address & 0x7FFFF));
}

u32 gp0_cpu_word_source() {
    if (!bios_site_intact(0x80050B1C, 0xBFC38B1C) || !current_ctx) return 0x1F801810;
    // Adding 0x7FFFFC is subtracting 4 within 8 MB: with 0x80100004 in the register the word came
    // from 0x100000. When the known copy loop isn't the one storing, the port's own address is the
    // answer.
    return (current_ctx->gpr[4] + 0x7FFFFC) & guest_ram_mask & 0x7FFFFC;
}

// Stores of the retail BIOS through null pointers that would wipe the vectors under the running game.
static int null_pointer_store(u32 physical) {
    // These are matched by store_pc alone. The pairs below must also still hold the ROM's
    // instruction, as other code may have been loaded over them.
    static const u32 always[] = {0x80012434, 0x800125AC, 0xBFC04E90, 0xBFC04EF0, 0xBFC05164, 0xBFC0D634};
    static const u32 sites[][2] = {{0x80056EB4, 0xBFC3EEB4},
                                   {0x800585E4, 0xBFC405E4},
                                   {0x80058788, 0xBFC40788},
                                   {0x80059C50, 0xBFC41C50}};
    // This one site is held off the first four words; the others are held off word 0 only.
    if (store_pc == 0xF00 && physical < 16) return bios_site_intact(0xF00, 0x10A00);
    if (physical != 0) return 0;
    for (const u32 pc : always)
        if (store_pc == pc) return 1;
    for (const u32* site : sites)
        if (bios_site_intact(site[0], site[1])) return 1;
    return 0;
}

// The retail BIOS disarms a memory-card event that the game still waits for;
// PSX_CARD_EVCB_PROTECT=1 stops it.
static int card_event_store(u32 physical, u32 value) {
    // Read once, at the first call; changing the variable later has no effect.
    static const int protect = [] {
        const char* text = getenv("PSX_CARD_EVCB_PROTECT");
        return text && text[0] == '1';
    }();
    // The bounds make room for the neighbours read below, from 4 bytes before to 11 after: the
    // last aligned address allowed, 0x7FFFF4, ends at 0x7FFFFF.
    if (!protect || value != 0x2000 || physical < 4 || physical > 0x7FFFF7) return 0;
    if (!bios_site_intact(0x1CE4, 0xBFC117E4)) return 0;
    const auto word = [=](i32 offset) { return host_load<u32>(guest_ram + physical + offset); };
    const u32 spec = word(4);
    // The store is dropped only if the words around it look like the expected event block, with
    // its present value still 0x4000.
    return word(-4) == 0xF0000011 && word(0) == 0x4000 && word(8) == 0x2000 &&
           (spec == 4 || spec == 0x100 || spec == 0x200 || spec == 0x2000 || spec == 0x8000);
}

static int store_filtered(u32 physical, u32 value) {
    return null_pointer_store(physical) || card_event_store(physical, value);
}

// An isolated cache takes the store; with the scratchpad enabled in its place, that does too.
template <typename T> static void store_isolated(u32 address, u32 value) {
    if (shadow_state == SHADOW_RECORD) shadow_record_abort();
    icache_note_store(cache_control, address, value);
    // The scratchpad takes the bytes only with bit 7 set and bit 0 clear. They go in lowest first,
    // and the address wraps at 1 KB.
    if ((cache_control & 0x81) != 0x80) return;
    for (u32 i = 0; i < sizeof(T); i++) scratchpad[(address + i) & 0x3FF] = (u8)(value >> 8 * i);
}

// Stores that match no branch, such as those to ROM or an empty expansion area, vanish without a
// count.
template <typename T> static void store_elsewhere(u32 address, u32 value) {
    if (address >= KSEG2) {
        if (sizeof(T) == 4 && address == CACHE_CONTROL)
            cache_control = value;
        else
            kseg2_writes++;
        return;
    }
    const u32 physical = address & 0x1FFFFFFF;
    if (u8* arena = arena_at(physical, sizeof(T)))
        host_store<T>(arena, value);
    else if (physical - SCRATCHPAD < SCRATCHPAD_BYTES)
        host_store<T>(scratchpad + (physical - SCRATCHPAD), value);
    else if (physical - IO_START < IO_END - IO_START)
        io_write_sized(physical, value, sizeof(T));
}

static void trace_store(u32 physical, u32 value, u32 width) {
    if (thread_trace_enabled) {
        // During DMA, store_pc has nothing to do with the data, so the hit is credited to the code
        // that started the transfer if that is known.
        const int dma = dma_active_depth > 0 && dma_current_start_pc;
        thread_trace_watch_hit(physical, width, dma ? dma_current_start_pc : store_pc);
    }
    if (store_value_armed) store_value_watch_check(physical, value, width);
}

template <typename T> static void store(u32 address, u32 value) {
    guest_store_count++;
    // The bit in SR is tested alone first, as it is rarely set; the exceptions are looked at only
    // then.
    if (__builtin_expect(sr_word_get() & SR_ISOLATE_CACHE, 0) && cache_isolated()) {
        store_isolated<T>(address, value);
        return;
    }
    u32 physical = address & 0x1FFFFFFF;
    if (physical >= RAM_BYTES_MAX || address >= KSEG2) {
        store_elsewhere<T>(address, value);
        return;
    }
    // Mirrors are folded before the filters, watches and guards, so that all of them see one
    // address per byte of RAM.
    physical &= guest_ram_mask;
    if (sizeof(T) == 4) {
        // The filters wait for the game's entry, so the BIOS can still write its vectors while
        // booting. A filtered store returns before any watch or guard hears of it.
        if (__builtin_expect(game_entry_reached_flag != 0, 0) && store_filtered(physical, value)) return;
        // Reads the old value, so it must stay ahead of the store.
        if (physical == WATCHED_WORD) word_watch_note(value, host_load<u32>(guest_ram + physical));
    }
    if (__builtin_expect(thread_trace_enabled | store_value_armed, 0))
        trace_store(physical, value, sizeof(T));
    // One lookup is enough: an aligned access never crosses a 512-byte block.
    if (guarded_blocks[physical >> GUARD_SHIFT]) guarded_store(physical, sizeof(T), value);
    host_store<T>(guest_ram + physical, value);
}

// CPU stores outside exceptions go to the listener. A DMA store instead spoils an armed capture,
// and only the first one is counted.
static void note_datashard_store(u32 address, u32 width) {
    if (dma_active_depth == 0) {
        if (exception_state == 0) bus_listener->write(address, width);
    } else if (datashard_poison.armed && !datashard_poison.poisoned) {
        datashard_poison.poisoned = 1;
        datashard_poison.count++;
        datashard_poison.key = datashard_poison.capture_key;
        datashard_poison.by_dma++;
    }
}

template <typename T> __attribute__((noinline)) static void observed_store(u32 address, u32 value) {
    if (shadow_state == SHADOW_REPLAY) {
        // A replayed store goes to the tape alone and leaves memory as it is.
        shadow_tape_io(SHADOW_WRITE, address, sizeof(T), (T)value);
        return;
    }
    if (sizeof(T) > 1 && datashard_recording) note_datashard_store(address, sizeof(T));
    if (!on_tape()) {
        store<T>(address, value);
        return;
    }
    if (!exception_state) shadow_tape_io(SHADOW_WRITE, address, sizeof(T), (T)value);
    // Raised around the store because a device write can set off further accesses, which must not
    // be recorded as the code's own.
    bus_reentry_flag = 1;
    store<T>(address, value);
    bus_reentry_flag = 0;
}

template <typename T> static void write(u32 address, u32 value) {
    if (__builtin_expect(shadow_state | datashard_recording, 0))
        observed_store<T>(address, value);
    else
        store<T>(address, value);
}

void psx_write32(u32 address, u32 value) { write<u32>(address, value); }
void psx_write16(u32 address, u32 value) { write<u16>(address, value); }
void psx_write8(u32 address, u32 value) { write<u8>(address, value); }

template <typename T> static void write_direct(u32 address, u32 value) {
    // A depth rather than a flag, so that nested direct writes don't end the bypass early.
    isolation_bypass_depth++;
    write<T>(address, value);
    isolation_bypass_depth--;
}

void psx_write32_direct(u32 address, u32 value) { write_direct<u32>(address, value); }
void psx_write16_direct(u32 address, u32 value) { write_direct<u16>(address, value); }
void psx_write8_direct(u32 address, u32 value) { write_direct<u8>(address, value); }

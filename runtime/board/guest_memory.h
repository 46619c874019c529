// Storage of the console's memories: main RAM, scratchpad, BIOS ROM and two enhancement arenas.
// The bus maps guest addresses onto it; generated code reads RAM directly.
#pragma once

#include "base/types.h"
#include "board/bios.h"

C_LINKAGE_BEGIN

enum {
    RAM_BYTES_MAX = 0x800000,
    SCRATCHPAD_BYTES = 1024,
    BIOS_ROM_BYTES = 0x80000,
    ENHANCEMENT_BYTES_1 = 0x100000, // at physical 0x1F000000
    ENHANCEMENT_BYTES_2 = 0x800000, // at physical 0x800000
    // An access that begins in the last word of an array may run past its end by up to three bytes.
    SPARE_BYTES = 4,
};

extern u8 guest_ram[RAM_BYTES_MAX + SPARE_BYTES];
extern u8* const guest_ram_ptr;
extern u32 guest_ram_size;
extern u32 guest_ram_mask;
extern i32 ram_8mb_switch; // takes effect at the next reset
extern u8 scratchpad[SCRATCHPAD_BYTES + SPARE_BYTES];
extern u8 bios_rom[BIOS_ROM_BYTES + SPARE_BYTES];
extern u32 bios_checksum;
extern u8 enhancement_memory_1[ENHANCEMENT_BYTES_1];
extern u8 enhancement_memory_2[ENHANCEMENT_BYTES_2];
extern u32 enhancement_memory_len1; // bytes in use; only these are mapped
extern u32 enhancement_memory_len2;

int ram_8mb_set(int on);
void ram_8mb_clear(void);
void ram_size_apply(void);
u32 guest_ram_size_get(void);
int guest_ram_is_8mb(void);
u8* guest_ram_base(void);
u8* scratchpad_base(void);
void guest_ram_clear_low16(void);
u32 bios_checksum_get(void);
u32 bios_checksum_of(const u8* image); // wrapping sum of its words

// A zeroed block beyond the console's own memory: its KSEG0 address, or 0.
u32 enhancement_alloc(u32 length, u32 alignment);
u32 enhancement_word_address(u32 address);
u32 enhancement_blob_size(void);
u32 enhancement_layout_word(void);
u32 enhancement_length_in(u32 layout_word); // bytes that mods had reserved; 0 = none, or no such word
// Save-state form of the arenas.
void ext_memory_save(u8* blob);
int ext_memory_check(const u8* blob, u32 size);
int ext_memory_load(const u8* blob, u32 size);

// The newest bytes that a host-side tool has left for others, oldest first; answers how many. The total
// counts all that were ever written.
u32 host_byte_ring_read(u8* buffer, u32 length, u64* total);
void host_byte_ring_write(const u8* bytes, u32 count);

// Kernel RAM against the ROM it was copied from, without the ranges that the BIOS patches itself.
int kernel_patch_range_end(u32 address);
int range_list_has_end(const KernelPatchRange* ranges, u32 count, u32 address);
int patch_aware_compare(const KernelPatchRange* ranges, u32 count, const u8* ram, const u8* rom,
                        u32 window_start, u32 rom_offset, u32 from, u32 to, u64* skipped);

C_LINKAGE_END

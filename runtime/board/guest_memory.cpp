// The arrays themselves, and the arenas with their form in save states.
#include "board/guest_memory.h"
#include "base/trace_ring.h"
#include <algorithm>
#include <string.h>

u8 guest_ram[RAM_BYTES_MAX + SPARE_BYTES];
u8* const guest_ram_ptr = guest_ram;
u32 guest_ram_size = 0x200000;
u32 guest_ram_mask = 0x1FFFFF;
i32 ram_8mb_switch;
u8 scratchpad[SCRATCHPAD_BYTES + SPARE_BYTES];
u8 bios_rom[BIOS_ROM_BYTES + SPARE_BYTES];
u32 bios_checksum;
u8 enhancement_memory_1[ENHANCEMENT_BYTES_1];
u8 enhancement_memory_2[ENHANCEMENT_BYTES_2];
u32 enhancement_memory_len1;
u32 enhancement_memory_len2;

void ram_size_apply() {
    guest_ram_size = ram_8mb_switch ? 0x800000 : 0x200000;
    guest_ram_mask = guest_ram_size - 1;
}

int ram_8mb_set(int on) {
    ram_8mb_switch = on != 0;
    return 1;
}

void ram_8mb_clear() { ram_8mb_switch = 0; }
u32 guest_ram_size_get() { return guest_ram_size; }
int guest_ram_is_8mb() { return guest_ram_size > 0x200000; }
u8* guest_ram_base() { return guest_ram; }
u8* scratchpad_base() { return scratchpad; }
void guest_ram_clear_low16() { memset(guest_ram, 0, 16); }
u32 bios_checksum_get() { return bios_checksum; }

u32 bios_checksum_of(const u8* image) {
    u32 sum = 0, word;
    for (u32 offset = 0; offset < BIOS_ROM_BYTES; offset += 4) {
        memcpy(&word, image + offset, 4);
        sum += word;
    }
    return sum;
}

u32 enhancement_alloc(u32 length, u32 alignment) {
    if (alignment == 0) alignment = 1;
    if (length == 0 || alignment > 4096 || (alignment & (alignment - 1))) return 0;
    const u32 start = (enhancement_memory_len2 + alignment - 1) & ~(alignment - 1);
    if (start > ENHANCEMENT_BYTES_2 || length > ENHANCEMENT_BYTES_2 - start) return 0;
    memset(enhancement_memory_2 + start, 0, length);
    enhancement_memory_len2 = start + length;
    return 0x80800000 + start;
}

u32 enhancement_word_address(u32 address) {
    const u32 word = address & 0xFFFFFC;
    if ((word & 0x800000) && word - 0x800000 + 4 <= enhancement_memory_len2) return word;
    return address & guest_ram_mask & 0x7FFFFC;
}

// The blob: version, capacity, both lengths, then the contents of both arenas.
enum : u32 { BLOB_HEADER = 16, BLOB_VERSION = 1, LAYOUT_KEY = 0x4D4F4402 };

u32 enhancement_blob_size() {
    const u32 bytes = enhancement_memory_len1 + enhancement_memory_len2;
    return bytes ? bytes + BLOB_HEADER : 0;
}

u32 enhancement_layout_word() {
    if (!enhancement_blob_size()) return 0;
    return enhancement_memory_len2 ^ (enhancement_memory_len1 * 16777619) ^ LAYOUT_KEY;
}

u32 enhancement_length_in(u32 layout_word) {
    const u32 length = layout_word ^ LAYOUT_KEY;
    return layout_word && length <= ENHANCEMENT_BYTES_2 ? length : 0;
}

static void blob_header(u32 header[4]) {
    header[0] = BLOB_VERSION;
    header[1] = ENHANCEMENT_BYTES_2;
    header[2] = enhancement_memory_len1;
    header[3] = enhancement_memory_len2;
}

void ext_memory_save(u8* blob) {
    if (!blob || !enhancement_blob_size()) return;
    u32 header[4];
    blob_header(header);
    memcpy(blob, header, BLOB_HEADER);
    memcpy(blob + BLOB_HEADER, enhancement_memory_1, enhancement_memory_len1);
    memcpy(blob + BLOB_HEADER + enhancement_memory_len1, enhancement_memory_2, enhancement_memory_len2);
}

int ext_memory_check(const u8* blob, u32 size) {
    if (!blob || size < BLOB_HEADER || size != enhancement_blob_size()) return 0;
    u32 header[4];
    blob_header(header);
    return memcmp(blob, header, BLOB_HEADER) == 0;
}

int ext_memory_load(const u8* blob, u32 size) {
    if (!ext_memory_check(blob, size)) return 0;
    memcpy(enhancement_memory_1, blob + BLOB_HEADER, enhancement_memory_len1);
    memcpy(enhancement_memory_2, blob + BLOB_HEADER + enhancement_memory_len1, enhancement_memory_len2);
    return 1;
}

static TraceRing<u8, 65536> host_bytes;

u32 host_byte_ring_read(u8* buffer, u32 length, u64* total) {
    const u32 count = std::min(length, host_bytes.held());
    for (u32 i = 0; i < count; i++) buffer[i] = host_bytes.newest(count - 1 - i);
    if (total) *total = host_bytes.sequence;
    return count;
}
void host_byte_ring_write(const u8* bytes, u32 count) {
    for (u32 i = 0; i < count; i++) host_bytes.next() = bytes[i];
}

int range_list_has_end(const KernelPatchRange* ranges, u32 count, u32 address) {
    return std::any_of(ranges, ranges + count, [=](const KernelPatchRange& r) { return r.end == address; });
}

int kernel_patch_range_end(u32 address) {
    return range_list_has_end(psx_bios_image.patch_ranges, (u32)psx_bios_image.patch_range_count, address);
}

int patch_aware_compare(const KernelPatchRange* ranges, u32 count, const u8* ram, const u8* rom,
                        u32 window_start, u32 rom_offset, u32 from, u32 to, u64* skipped) {
    const auto differs = [&](u32 end) {
        return end > from && memcmp(ram + from, rom + rom_offset + (from - window_start), end - from) != 0;
    };
    for (u32 i = 0; i < count && from < to && ranges[i].start < to; i++) {
        if (ranges[i].end <= from) continue;
        if (differs(ranges[i].start)) return 1;
        if (skipped) ++*skipped;
        from = std::min(ranges[i].end, to);
    }
    return differs(to);
}

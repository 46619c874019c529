// The memory bus notes the stores, tools read the rings.
#include "bus/bus_watch.h"
#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/execution.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/memory_bus.h"
#include <algorithm>
#include <string.h>

WordWatchEntry word_watch_ring[32];
static u64 word_watch_sequence;

u8 store_value_armed;
static StoreValueHit store_value_wanted; // the tags, and the byte in `value`
static TraceRing<StoreValueHit, 4096> store_value_ring;

static BusWriteNote bus_write_notes[32];
static u32 bus_write_note_count;

void word_watch_note(u32 new_value, u32 old_value) {
    word_watch_ring[word_watch_sequence & 31] = {word_watch_sequence,
                                                 new_value,
                                                 old_value,
                                                 store_pc,
                                                 (u32)dma_active_depth,
                                                 (u32)dma_current_channel,
                                                 dma_current_address,
                                                 dma_current_bcr,
                                                 (u32)frame_number};
    word_watch_sequence++;
}

void store_value_watch_arm(u8 value, u16 tag, u8 tag_a, u8 tag_b) {
    store_value_wanted = {};
    store_value_wanted.value = value;
    store_value_wanted.tag = tag;
    store_value_wanted.tag_a = tag_a;
    store_value_wanted.tag_b = tag_b;
    store_value_armed = 1;
}

void store_value_watch_check(u32 physical, u32 value, u32 width) {
    if ((u8)value != store_value_wanted.value) return;
    StoreValueHit hit = store_value_wanted;
    hit.sequence = store_value_ring.sequence;
    hit.cycle = psx_current_cycle();
    hit.address = physical;
    hit.store_pc = store_pc;
    hit.dispatch_key = dispatch_key;
    hit.value = width == 4 ? value : value & ((1u << 8 * width) - 1);
    hit.width = (u8)width;
    store_value_ring.next() = hit;
    store_value_armed = 0;
}

u32 store_value_watch_get(const StoreValueHit** ring, u64* total, u32* next_index) {
    if (ring) *ring = store_value_ring.records;
    if (total) *total = store_value_ring.sequence;
    if (next_index) *next_index = (u32)(store_value_ring.sequence & 4095);
    return store_value_ring.held();
}

void store_value_watch_clear() {
    store_value_ring = {};
    store_value_armed = 0;
}

void bus_write_watch_note(u16 tag, const u8 tags[4], const u8 data[16]) {
    if (bus_write_note_count == 32) return;
    BusWriteNote& note = bus_write_notes[bus_write_note_count];
    note = {bus_write_note_count, psx_current_cycle(), dispatch_key, store_pc, tag, {}, 0, {}};
    memcpy(note.tags, tags, sizeof note.tags);
    memcpy(note.data, data, sizeof note.data);
    bus_write_note_count++;
}

u32 bus_write_watch_get(const BusWriteNote** list) {
    if (list) *list = bus_write_notes;
    return bus_write_note_count;
}

void bus_write_watch_clear() {
    memset(bus_write_notes, 0, sizeof bus_write_notes);
    bus_write_note_count = 0;
}

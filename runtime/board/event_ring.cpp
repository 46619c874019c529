// Ring of timing events, and its JSON.
#include "board/event_ring.h"

#include "base/trace_ring.h"
#include "board/clock.h"
#include "board/execution.h"
#include "board/interrupts.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace {

constexpr u32 CAPACITY = 65536;
constexpr int RECORD_TEXT = 512;

TraceRing<EventRingRecord, CAPACITY> ring;

const char* kind_name(u32 kind) {
    static const char* const names[] = {"NONE",         "IRQ_DELIVER", "IRQ_GATE", "ISTAT_RAISE",
                                        "ISTAT_CHANGE", "DMA_KICK",    "DMA_DONE", "MODE",
                                        "DMA_SCHED",    "ENQ",         "DEQ"};
    return names[kind < std::size(names) ? kind : 0];
}

const char* mode_name(u32 mode) {
    static const char* const names[] = {"UNKNOWN", "STATIC", "NATIVE_OVERLAY", "INTERP"};
    return names[mode < std::size(names) ? mode : 0];
}

int record_json(char* out, const EventRingRecord& r) {
    return snprintf(
        out, RECORD_TEXT,
        "{\"seq\":%llu,\"cycle\":%llu,\"kind\":\"%s\",\"mode\":\"%s\",\"pc\":\"0x%08X\",\"func\":\"0x%08X\",\"ovl\":\"0x%08X\",\"istat\":\"0x%08X\",\"imask\":\"0x%08X\",\"detail\":%u,\"aux\":\"0x%08X\"}",
        (unsigned long long)r.seq, (unsigned long long)r.cycle, kind_name(r.kind), mode_name(r.mode), r.pc,
        r.func, r.ovl, r.istat, r.imask, r.detail, r.aux);
}

} // namespace

EventRingRecord* event_ring_append(u32 kind, u32 detail, u32 aux) {
    const u64 sequence = ring.sequence;
    EventRingRecord& r = ring.next();
    r.seq = sequence;
    r.cycle = psx_current_cycle();
    r.pc = store_pc;
    r.func = dispatch_key;
    r.ovl = native_overlay_executing;
    r.istat = i_stat;
    r.imask = i_mask;
    r.aux = aux;
    r.kind = (u16)kind;
    r.mode = native_overlay_executing ? 2 : interp_active ? 3 : 1;
    r.detail = (u8)detail;
    return &r;
}

EventRingRecord* event_ring_append_noaux(u32 kind, u32 detail) { return event_ring_append(kind, detail, 0); }

u64 event_ring_count() { return ring.sequence; }

void event_ring_clear() { memset(&ring, 0, sizeof(ring)); }

u32 event_ring_dump(const char* path) {
    FILE* file = fopen(path ? path : "event_ring.json", "w");
    if (!file) return 0xFFFFFFFF;
    const u32 count = ring.held();
    fputc('[', file);
    for (u32 age = count; age-- > 0;) {
        char text[RECORD_TEXT];
        record_json(text, ring.newest(age));
        fprintf(file, "%s%s", age + 1 == count ? "" : ",\n", text);
    }
    fputs("]\n", file);
    return fclose(file) ? 0xFFFFFFFF : count;
}

int event_ring_format(char* buffer, int size, int newest) {
    int length = snprintf(buffer, size, "{\"total\":%llu,\"events\":[", (unsigned long long)ring.sequence);
    const u32 count = std::min(ring.held(), newest <= 0 ? 256u : (u32)newest);
    for (u32 age = count; age-- > 0 && size - length >= 600;) {
        if (age + 1 != count) buffer[length++] = ',';
        length += record_json(buffer + length, ring.newest(age));
    }
    return length + snprintf(buffer + length, std::max(size - length, 0), "]}");
}

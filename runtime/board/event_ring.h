// The newest 65,536 timing events (interrupts, DMA, scheduled device events), always recorded,
// dumped as JSON.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum EventKind {
    EVENT_IRQ_DELIVER = 1,
    EVENT_IRQ_GATE, // detail: why an interrupt was not taken
    EVENT_ISTAT_RAISE,
    EVENT_ISTAT_CHANGE,
    EVENT_DMA_KICK, // detail: channel
    EVENT_DMA_DONE,
    EVENT_MODE,
    EVENT_DMA_SCHED,
    EVENT_ENQ, // detail: source; aux: due cycle or value
    EVENT_DEQ,
};

enum EventSource {
    EVENT_SOURCE_VBLANK = 16,
    EVENT_SOURCE_CDROM = 19,
    EVENT_SOURCE_TIMER0 = 24, // to 26
    EVENT_SOURCE_SIO = 28,
};

typedef struct EventRingRecord {
    u64 seq;
    u64 cycle;
    u32 pc;
    u32 func;
    u32 ovl;
    u32 istat;
    u32 imask;
    u32 aux;
    u16 kind;
    u8 mode; // 1 compiled, 2 native overlay, 3 interpreted
    u8 detail;
} EventRingRecord;

EventRingRecord* event_ring_append(u32 kind, u32 detail, u32 aux);
EventRingRecord* event_ring_append_noaux(u32 kind, u32 detail);
u64 event_ring_count(void); // appended since the last clear
void event_ring_clear(void);
u32 event_ring_dump(const char* path); // records written; 0xFFFFFFFF when the file can't be opened
int event_ring_format(char* buffer, int size, int newest);

C_LINKAGE_END

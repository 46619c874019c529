/*
 * Events go into a ring that overwrites the oldest, and one running count both picks the next slot
 * and tells a dump where the oldest event kept lies.
 */
#include "gpu/widescreen_log.h"

#include "base/host_services.h"
#include "board/report_text.h"

#include <algorithm>
#include <iterator>

static WidescreenEvent events[512];
static u64 event_count;

void widescreen_log_event(const WidescreenEvent& event) {
    WidescreenEvent& slot = events[event_count++ % std::size(events)];
    slot = event;
    slot.frame = (u32)frame_number;
}

int widescreen_dump_log_json(char* buffer, int size) {
    ReportText json{buffer, size};
    const u64 kept = std::min<u64>(event_count, std::size(events));
    json.add("\"seq\":%llu,\"n\":%llu,\"ents\":[", (unsigned long long)event_count, (unsigned long long)kept);
    // After 600 events this runs from 88 to 599, oldest first. It may stop early for lack of room,
    // so "n" can exceed the entries written.
    for (u64 i = event_count - kept; i < event_count && json.room(200); i++) {
        const WidescreenEvent& e = events[i % std::size(events)];
        json.add(
            "%s{\"f\":%u,\"pc\":\"%08X\",\"k\":%d,\"wc\":%d,\"o\":%d,\"fin\":%d,\"ext\":%d,\"cam\":%d,\"cnt\":%d,\"base\":\"%08X\",\"dl\":\"%08X\"}",
            i == event_count - kept ? "" : ",", e.frame, e.pc, e.kind, e.wc, e.o, e.fin, e.ext, e.cam, e.cnt,
            e.base, e.dl);
    }
    json.add("]");
    return json.length;
}

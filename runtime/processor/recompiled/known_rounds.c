// Nothing but a device event can end a wait whose rounds leave processor, memory and devices as they found
// them. How long a round takes shows from the last one.
#include "bus/memory_bus.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/straight_code.h"

static struct {
    CpuContext processor;
    u32 loop, length, polls;
    u64 end, deadline, stores, reads, steady_reads;
} last_round;

void pass_known_rounds(CpuContext* ctx, u32 loop) {
    const u64 reads = io_access_count - last_round.reads;
    const u64 length = cycle_counter - last_round.end;
    const int alike = loop == last_round.loop && !pending_cycles && fast_m == last_round.polls + 1 &&
                      guest_store_count == last_round.stores &&
                      steady_read_count - last_round.steady_reads == reads &&
                      next_event_deadline == last_round.deadline && cycle_counter < next_event_deadline &&
                      memcmp(ctx, &last_round.processor, sizeof *ctx) == 0;
    if (alike && length && length == last_round.length) {
        const u32 polls = fast_m;
        pass_equal_rounds((u32)length);
        io_access_count += (fast_m - polls) * reads;
        steady_read_count += (fast_m - polls) * reads;
    }
    last_round.length = alike ? (u32)length : 0;
    last_round.processor = *ctx;
    last_round.loop = loop;
    last_round.polls = fast_m;
    last_round.end = cycle_counter;
    last_round.deadline = next_event_deadline; // another one: the next round sees what has happened
    last_round.stores = guest_store_count;
    last_round.reads = io_access_count;
    last_round.steady_reads = steady_read_count;
}

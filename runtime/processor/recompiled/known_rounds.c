// Nothing but a device event can end a wait whose rounds leave processor, memory and devices as they found
// them. How long a round takes shows from the last one.
#include "bus/memory_bus.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/straight_code.h"

static struct {
    CpuContext processor;
    u32 loop, length, polls_each, polls, step;
    u64 end, deadline, stores, reads, steady_reads;
} last_round;

static u32 least(u64 a, u64 b) { return (u32)(a < b ? a : b); }

// Rounds until the counter has nearly come to its end; the loop sees that itself, some only behind it.
static u32 rounds_to_count(const CpuContext* ctx, u32 counter, u32 until, u32 step) {
    if (!counter) return ~0u;
    const i32 left = (i32)((ctx->gpr[until] - ctx->gpr[counter]) * step);
    return left > 2 && (step == 1 || step == ~0u) ? (u32)left - 2 : 0;
}

static int processor_alike(const CpuContext* ctx, u32 counter) {
    last_round.processor.gpr[counter] = ctx->gpr[counter];
    return memcmp(ctx, &last_round.processor, sizeof *ctx) == 0;
}

void pass_known_rounds(CpuContext* ctx, u32 loop, u32 counter, u32 until) {
    const u64 reads = io_access_count - last_round.reads, length = cycle_counter - last_round.end;
    const u32 polls = fast_m - last_round.polls;
    const u32 step = ctx->gpr[counter] - last_round.processor.gpr[counter];
    const int alike = loop == last_round.loop && !pending_cycles && guest_store_count == last_round.stores &&
                      steady_read_count - last_round.steady_reads == reads &&
                      next_event_deadline == last_round.deadline && cycle_counter < next_event_deadline &&
                      processor_alike(ctx, counter);
    if (alike && length && length == last_round.length && polls == last_round.polls_each && polls &&
        step == last_round.step) {
        const u32 until_service = (QUIET_POLLS - 1 - fast_m % QUIET_POLLS) / polls;
        const u32 until_event = least((next_event_deadline - 1 - cycle_counter) / length, until_service);
        const u32 rounds = least(until_event, rounds_to_count(ctx, counter, until, step));
        cycle_counter += rounds * length;
        fast_m += rounds * polls;
        ctx->gpr[counter] += rounds * step;
        io_access_count += rounds * reads;
        steady_read_count += rounds * reads;
    }
    last_round.length = alike ? (u32)length : 0;
    last_round.polls_each = polls;
    last_round.step = step;
    last_round.processor = *ctx;
    last_round.loop = loop;
    last_round.polls = fast_m;
    last_round.end = cycle_counter;
    last_round.deadline = next_event_deadline; // another one: the next round sees what has happened
    last_round.stores = guest_store_count;
    last_round.reads = io_access_count;
    last_round.steady_reads = steady_read_count;
}

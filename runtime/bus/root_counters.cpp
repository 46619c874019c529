// The counters move in strides from one event to the next; cycle_clock.cpp asks how far the nearest one is.
#include "bus/root_counters.h"
#include "board/event_ring.h"
#include "board/interrupts.h"
#include "board/video_standard.h"
#include <algorithm>

// Keeps three 16-bit counters, each with a target, mode bits and a rest of cycles too few for a
// tick. root_counters_advance turns cycles into ticks, count_ticks walks them from one target or
// overflow to the next, and interrupt_event requests the interrupt there.
// root_counters_cycles_to_event forecasts with the same distances, so counting and forecast have
// to be changed together.
enum Mode : u32 {
    RESET_AT_TARGET = 1 << 3,
    IRQ_AT_TARGET = 1 << 4,
    IRQ_AT_OVERFLOW = 1 << 5,
    REPEAT = 1 << 6,
    TOGGLE = 1 << 7,
    ALTERNATIVE_CLOCK = 1 << 8, // counters 0 and 1
    EIGHTH_CLOCK = 1 << 9,      // counter 2
    NO_REQUEST = 1 << 10,
    TARGET_REACHED = 1 << 11,
    OVERFLOW_REACHED = 1 << 12,
    WRITABLE = 0x3FF,
};

RootCounter root_counters[3];
u64 root_counter_interrupts[3];
u32 root_counter_prescale[3];

static u32 cycles_per_tick(u32 n) {
    const u32 mode = root_counters[n].mode;
    if (n == 2) return mode & EIGHTH_CLOCK ? 8 : 1;
    if (!(mode & ALTERNATIVE_CLOCK)) return 1;
    // The floor of 1 keeps a line length of 0 from making every forecast 0.
    return n == 0 ? 5 : std::max(1u, video_cycles_per_line);
}

// The distance wraps at 16 bits: from 0xFFF0 to target 0x10 it is 0x20. A counter standing on its
// target has a whole round to go, so a stride is never 0.
static u32 ticks_to_target(const RootCounter& counter) {
    const u32 distance = (u16)(counter.target - counter.count);
    return distance ? distance : 0x10000;
}
static u32 ticks_to_overflow(const RootCounter& counter) { return 0x10000 - counter.count; }

static void interrupt_event(u32 n, u32 reached) {
    RootCounter& counter = root_counters[n];
    const int pulse = !(counter.mode & TOGGLE);
    // In toggle mode only every second event requests an interrupt, when the latch turns 1, and
    // NO_REQUEST stays clear until the next event. In pulse mode each event does, and the bit is
    // set again at once.
    if (!pulse) counter.toggle_latch ^= 1;
    if (pulse || counter.toggle_latch) {
        counter.mode &= ~NO_REQUEST;
        psx_raise_irq(IRQ_TIMER0 + n, reached);
    }
    if (pulse || !counter.toggle_latch) counter.mode |= NO_REQUEST;
    // Without REPEAT this was the last interrupt until the guest writes the mode again.
    if (!(counter.mode & REPEAT)) counter.mode &= ~(IRQ_AT_TARGET | IRQ_AT_OVERFLOW | REPEAT);
    event_ring_append(EVENT_DEQ, EVENT_SOURCE_TIMER0 + n, reached);
    root_counter_interrupts[n]++;
}

static void count_ticks(u32 n, u32 ticks) {
    RootCounter& counter = root_counters[n];
    while (ticks) {
        const u32 to_target = ticks_to_target(counter), to_overflow = ticks_to_overflow(counter);
        // From 0xFFFE with target 3, ten ticks go as 2 to the overflow, 3 to the target, then the
        // remaining 5.
        const u32 stride = std::min({ticks, to_target, to_overflow});
        const u32 reached = counter.count + stride;
        u32 next = reached;
        if (stride == to_target) {
            counter.mode |= TARGET_REACHED;
            if (counter.mode & IRQ_AT_TARGET) interrupt_event(n, reached);
            if (counter.mode & RESET_AT_TARGET) next = 0;
        }
        // Tests `reached`, not `next`, which a reset may have zeroed. With target 0 both events
        // fall on the same stride.
        if (reached == 0x10000) {
            counter.mode |= OVERFLOW_REACHED;
            if (counter.mode & IRQ_AT_OVERFLOW) interrupt_event(n, reached);
        }
        counter.count = (u16)next;
        ticks -= stride;
    }
}

void root_counters_advance(u32 cycles) {
    if (cycles == 0) return;
    for (u32 n = 0; n < 3; n++) {
        const u32 divider = cycles_per_tick(n);
        u32 ticks = cycles;
        if (divider > 1) {
            // With a divider of 8, a rest of 5 and 20 new cycles, 25 make 3 ticks and leave 1.
            const u64 total = (u64)root_counter_prescale[n] + cycles;
            root_counter_prescale[n] = (u32)(total % divider);
            ticks = (u32)(total / divider);
        }
        count_ticks(n, ticks);
    }
}

static u32 cycles_to_interrupt(u32 n) {
    const RootCounter& counter = root_counters[n];
    // 0x10000 stands for no target interrupt; an overflow is never farther away.
    u64 ticks = counter.mode & IRQ_AT_TARGET ? ticks_to_target(counter) : 0x10000;
    if (counter.mode & IRQ_AT_OVERFLOW) ticks = std::min<u64>(ticks, ticks_to_overflow(counter));
    const u64 cycles = ticks * cycles_per_tick(n);
    const u32 counted = root_counter_prescale[n];
    // Cycles already in the rest are taken off: 4 ticks of 8 with a rest of 5 are 27 cycles away.
    return cycles > counted ? (u32)std::min<u64>(cycles - counted, ~0u) : 0;
}

// The mask has the layout of the interrupt lines; ~0 means that no counter in it has an interrupt
// coming.
u32 root_counters_cycles_to_event(u32 mask) {
    u32 nearest = ~0u;
    for (u32 n = 0; n < 3; n++)
        if ((mask & 1u << (IRQ_TIMER0 + n)) && (root_counters[n].mode & (IRQ_AT_TARGET | IRQ_AT_OVERFLOW)))
            nearest = std::min(nearest, cycles_to_interrupt(n));
    return nearest;
}

// Register offset within a counter: 0 count, 4 mode, 8 target.
static int counter_at(u32 address) { return address - 0x1F801100 < 0x30; }

u32 root_counter_read(u32 address) {
    if (!counter_at(address)) return 0;
    RootCounter& counter = root_counters[address >> 4 & 3];
    switch (address & 15) {
    case 0: return counter.count;
    case 4: {
        const u32 mode = counter.mode;
        // Reading clears the reached flags, but the guest still gets them in this value.
        counter.mode &= ~(TARGET_REACHED | OVERFLOW_REACHED);
        return mode;
    }
    case 8: return counter.target;
    default: return 0;
    }
}

void root_counter_write(u32 address, u32 value) {
    if (!counter_at(address)) return;
    const u32 n = address >> 4 & 3;
    RootCounter& counter = root_counters[n];
    switch (address & 15) {
    case 0: counter.count = (u16)value; break;
    case 8: counter.target = (u16)value; break;
    case 4:
        // Writing the mode restarts the counter, rest included, and drops the reached flags.
        // Writing the count leaves the rest alone.
        counter.mode = (value & WRITABLE) | NO_REQUEST;
        counter.count = 0;
        counter.toggle_latch = 0;
        root_counter_prescale[n] = 0;
        event_ring_append(EVENT_ENQ, EVENT_SOURCE_TIMER0 + n, counter.target);
        break;
    }
}

void root_counters_reset() {
    std::fill_n(root_counters, 3, RootCounter{});
    std::fill_n(root_counter_prescale, 3, 0u);
}

void root_counters_save(u16* count, u32* mode, u16* target, u32* toggle_latch, u32* prescale) {
    for (u32 n = 0; n < 3; n++) {
        count[n] = root_counters[n].count;
        mode[n] = root_counters[n].mode;
        target[n] = root_counters[n].target;
        toggle_latch[n] = root_counters[n].toggle_latch;
        prescale[n] = root_counter_prescale[n];
    }
}

void root_counters_load(const u16* count, const u32* mode, const u16* target, const u32* toggle_latch,
                        const u32* prescale) {
    for (u32 n = 0; n < 3; n++) {
        // The mode must be in place first, as cycles_per_tick reads it below.
        root_counters[n] = {count[n], mode[n], target[n], toggle_latch[n]};
        // Without a divider there is no rest. A damaged state that has one would stop the clock at each
        // cycle.
        root_counter_prescale[n] = cycles_per_tick(n) > 1 ? std::min(prescale[n], 0xFFFFu) : 0;
    }
}

// The device registers at 0x1F801000 to 0x1F803FFF. Each 16-byte block belongs to one port below; the port's
// functions get the access as the guest made it and know which widths their device hears.
#include "base/trace_ring.h"
#include "board/event_ring.h"
#include "board/execution.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/memory_bus.h"
#include "bus/root_counters.h"
#include "drive/cdrom.h"
#include "gpu/gpu.h"
#include "movie/mdec.h"
#include "ports/controller_port.h"
#include "sound/spu.h"

// Turns a guest access to a device address into a call on the port that owns it. io_read and
// io_write find the port in io_map and hand it the full physical address and the width in bytes.
// Ports with plain 32-bit registers cut out or merge the touched bytes with lane and merged;
// widths or offsets that a port doesn't serve mostly go to the unmapped handlers, which count them
// and read as 0. Around each call the event clock is kept right: reads catch up first where
// needed, and writes end by zeroing the deadline.
u64 io_access_count;
u64 steady_read_count;
u64 unmapped_io_reads;
u64 unmapped_io_writes;

// The bytes of a 32-bit register that an access touches.
static u32 lane_shift(u32 address, u32 width) {
    // For bytes the low two address bits choose the lane, for halfwords only bit 1: a byte at
    // offset 3 shifts by 24, a halfword at offset 2 by 16.
    return width == 4 ? 0 : 8 * (address & (width == 2 ? 2 : 3));
}
static u32 lane_mask(u32 address, u32 width) {
    return width == 4 ? ~0u : (width == 2 ? 0xFFFFu : 0xFFu) << lane_shift(address, width);
}
static u32 lane(u32 word, u32 address, u32 width) {
    return (word & lane_mask(address, width)) >> lane_shift(address, width);
}
// The shift binds tighter than the mask, so excess bits of the value can't spill into other lanes.
// Writing byte 0xAB at offset 1 into 0x11223344 gives 0x1122AB44.
static u32 merged(u32 word, u32 address, u32 value, u32 width) {
    const u32 mask = lane_mask(address, width);
    return (word & ~mask) | (value << lane_shift(address, width) & mask);
}

static u32 unmapped_read(u32, u32) {
    unmapped_io_reads++;
    return 0;
}
static void unmapped_write(u32, u32, u32) { unmapped_io_writes++; }

// The block holds sixteen words, indexed by address bits 2 to 5: 0x1F801014 is word 5.
static u32 read_memory_control(u32 address, u32 width) {
    return lane(memory_control[address >> 2 & 15], address, width);
}
static void write_memory_control(u32 address, u32 value, u32 width) {
    u32& word = memory_control[address >> 2 & 15];
    word = merged(word, address, value, width);
}

// Only the first word of the 16-byte block is a register; the other three count as unmapped.
static u32 read_ram_size(u32 address, u32 width) {
    return address & 0xC ? unmapped_read(address, width) : lane(ram_size_register, address, width);
}
static void write_ram_size(u32 address, u32 value, u32 width) {
    if (address & 0xC)
        unmapped_write(address, value, width);
    else
        ram_size_register = merged(ram_size_register, address, value, width);
}

// A byte access is moved down to the start of its word, while halfwords and words keep their
// address. The result isn't cut here; io_read8 and io_read16 do that.
static u32 read_serial(u32 address, u32 width) { return sio_read(width == 1 ? address & ~3u : address); }
static void write_serial(u32 address, u32 value, u32 width) {
    sio_write(width == 1 ? address & ~3u : address, value);
}

// The link port, to another console: no cable is plugged in. It could send at any time; nothing ever comes.
static u32 read_link_port(u32 address, u32 width) {
    // Only an access that begins exactly at offset 4 gets the status; a byte read at offset 5 is
    // unmapped.
    enum { STATUS = 4, CAN_SEND = 5 };
    return (address & 0xF) == STATUS ? (u32)CAN_SEND : unmapped_read(address, width);
}

// i_mask_log_get masks the sequence with 4095, so the size here and the mask there have to change
// together.
static TraceRing<IMaskLogEntry, 4096> i_mask_log;
static u64 irq7_enabled_count, irq7_disabled_count;
static u64 vblanks_acknowledged;

// A 0 bit in `keep` acknowledges its line and a 1 bit leaves it as it was; nothing can be raised
// from here. Bits outside INTERRUPT_LINES are left alone.
static void write_i_stat(u32 keep) {
    // Has to come before i_stat changes: it counts only a vblank that was still pending and is
    // being acknowledged now.
    vblanks_acknowledged += i_stat & ~keep & 1u << IRQ_VBLANK;
    i_stat &= keep | ~INTERRUPT_LINES;
    sync_cause_ip2();
}

// The value is already merged to the full register; the width serves only the log.
static void write_i_mask(u32 value, u32 width) {
    enum { IRQ7 = 1 << IRQ_SIO0 };
    const u32 old = i_mask;
    i_mask = value & INTERRUPT_LINES;
    // Both flags mark an edge, not a level: rewriting the same mask sets neither, and they can't
    // both be set.
    const u8 enabled = (~old & i_mask & IRQ7) != 0;
    const u8 disabled = (old & ~i_mask & IRQ7) != 0;
    i_mask_log.next() = {old,     i_mask,   dispatch_key,   store_pc, (u8)(8 * width),
                         enabled, disabled, exception_state};
    irq7_enabled_count += enabled;
    irq7_disabled_count += disabled;
    if (enabled | disabled) event_ring_append(enabled ? EVENT_IRQ_GATE : EVENT_ISTAT_RAISE, IRQ_SIO0, i_mask);
    // The CPU's pending bit depends on status and mask together, so a changed mask must be passed
    // on just as a changed status is.
    sync_cause_ip2();
}

// Either pointer may be null. The index is where the next record goes: after 5000 writes it is
// 904, and the older records begin there.
const IMaskLogEntry* i_mask_log_get(u32* next_index, u64* total) {
    if (next_index) *next_index = (u32)(i_mask_log.sequence & 4095);
    if (total) *total = i_mask_log.sequence;
    return i_mask_log.records;
}
u64 i_mask_irq7_enabled_count() { return irq7_enabled_count; }
u64 i_mask_irq7_disabled_count() { return irq7_disabled_count; }
u64 vblank_acknowledge_count() { return vblanks_acknowledged; }

static u32 read_interrupts(u32 address, u32 width) {
    if (address & 8) return unmapped_read(address, width);
    if (address & 4) return lane(i_mask, address, width);
    // The controller port is synced before the status is sampled, so that its interrupt can show
    // in this very read. The mask needs no such step.
    sio_sync(0);
    return lane(i_stat, address, width);
}
static void write_interrupts(u32 address, u32 value, u32 width) {
    if (address & 8)
        unmapped_write(address, value, width);
    else if (address & 4)
        write_i_mask(merged(i_mask, address, value, width), width);
    else
        write_i_stat(merged(~0u, address, value, width));
}

static u32 read_dma(u32 address, u32 width) { return lane(dma_read(address & ~3u), address, width); }
// The DMA side gets the value in position along with a mask of the bits really written, so no read
// is needed first. Byte 0x01 at offset 3 arrives as 0x01000000 with mask 0xFF000000.
static void write_dma(u32 address, u32 value, u32 width) {
    const u32 mask = lane_mask(address, width);
    dma_write(address & ~3u, value << lane_shift(address, width) & mask, mask);
}

static u32 read_root_counter(u32 address, u32 width) {
    return width == 1 ? unmapped_read(address, width) : root_counter_read(address);
}
static void write_root_counter(u32 address, u32 value, u32 width) {
    if (width == 1) {
        // A byte write becomes a write of the whole register. Reading the mode clears its reached
        // flags, but the mode write that follows drops them anyway.
        value = merged(root_counter_read(address & ~3u), address, value, width);
        address &= ~3u;
    }
    root_counter_write(address, value);
}

// Halfwords aren't heard. A word counts as a single access to the register at its address, and on
// a write only its low byte arrives.
static u32 read_cdrom(u32 address, u32 width) {
    return width == 2 || address & 0xC ? unmapped_read(address, width) : cdrom_read(address);
}
static void write_cdrom(u32 address, u32 value, u32 width) {
    if (width == 2 || address & 0xC)
        unmapped_write(address, value, width);
    else
        cdrom_write(address, value & 0xFF);
}

// The GPU hears words only: offset 0 is data, offset 4 status. A narrower read is unmapped and so
// takes nothing from the data port.
static u32 read_gpu(u32 address, u32 width) {
    if (width != 4 || address & 8) return unmapped_read(address, width);
    return address & 4 ? gpu_read_status() : gpu_read_data();
}
static void write_gpu(u32 address, u32 value, u32 width) {
    if (width != 4 || address & 8) {
        unmapped_write(address, value, width);
    } else if (address & 4) {
        gpu_write_gp1(value);
    } else {
        // Must be set before the word is handed over, so that the GPU side finds the source of
        // this word and not of the one before.
        gp0_word_source = (i32)gp0_cpu_word_source();
        gpu_write_gp0(value);
    }
}

static u32 read_mdec(u32 address, u32 width) {
    return address & 8 ? unmapped_read(address, width) : lane(mdec_read(address & ~3u), address, width);
}
static void write_mdec(u32 address, u32 value, u32 width) {
    const u32 port = address & ~3u;
    if (address & 8)
        unmapped_write(address, value, width);
    else
        mdec_write(port, width == 4 ? value : merged(mdec_read(port), address, value, width));
}

// The sound processor sits on a 16-bit bus: a word is two accesses.
static u32 read_spu(u32 address, u32 width) {
    if (width == 1) return unmapped_read(address, width);
    // The low half goes first in both directions: writing 0x12345678 sends 0x5678 to the address,
    // then 0x1234 to the address plus 2.
    const u32 low = spu_read(address) & 0xFFFF;
    return width == 2 ? low : low | spu_read(address + 2) << 16;
}
static void write_spu(u32 address, u32 value, u32 width) {
    if (width == 1) {
        unmapped_write(address, value, width);
        return;
    }
    spu_write(address, value & 0xFFFF);
    if (width == 4) spu_write(address + 2, value >> 16);
}

// Reads as 0 and swallows writes like an unmapped address, but leaves the unmapped counters alone.
static u32 read_expansion2(u32, u32) { return 0; }
static void write_expansion2(u32, u32, u32) {}

// Looking can take something out of a device, which then goes on.
static int changes_drive(u32 address) { return address & 3; }
static int changes_gpu(u32 address) { return !(address & 4); }
static int always(u32) { return 1; }
static int never(u32) { return 0; }

// Serves the interrupt registers as well, since reading the status syncs the same port.
static int port_is_steady(u32) { return sio_reads_steady(); }
static int gpu_is_steady(u32 address) { return (address & 4) && gpu_status_steady(); }

struct IoPort {
    u32 (*read)(u32 address, u32 width);
    void (*write)(u32 address, u32 value, u32 width);
    int (*read_changes)(u32 address);
    int (*steady)(u32 address); // reads the same until a device has an event that the clock knows of
};

// Ends are exclusive and the ranges don't overlap, so their order doesn't matter for the result.
// Gaps, such as 0x1F801130 to 0x1F8017FF, fall to no_port.
static const struct {
    u32 start, end;
    IoPort port;
} io_map[] = {
    {0x1F801000, 0x1F801040, {read_memory_control, write_memory_control, never, always}},
    {0x1F801040, 0x1F801050, {read_serial, write_serial, never, port_is_steady}},
    {0x1F801050, 0x1F801060, {read_link_port, unmapped_write, never, always}},
    {0x1F801060, 0x1F801070, {read_ram_size, write_ram_size, never, always}},
    {0x1F801070, 0x1F801080, {read_interrupts, write_interrupts, never, port_is_steady}},
    {0x1F801080, 0x1F801100, {read_dma, write_dma, never, never}},
    {0x1F801100, 0x1F801130, {read_root_counter, write_root_counter, never, never}},
    {0x1F801800, 0x1F801810, {read_cdrom, write_cdrom, changes_drive, never}},
    {0x1F801810, 0x1F801820, {read_gpu, write_gpu, changes_gpu, gpu_is_steady}},
    {0x1F801820, 0x1F801830, {read_mdec, write_mdec, always, never}},
    {0x1F801C00, 0x1F802000, {read_spu, write_spu, never, never}},
    {0x1F802000, 0x1F803000, {read_expansion2, write_expansion2, never, always}},
};
static const IoPort no_port = {unmapped_read, unmapped_write, never, always};

static const IoPort& io_port(u32 address) {
    // The subtraction is unsigned: an address below the start wraps to a huge number and fails, so
    // one comparison checks both ends.
    for (const auto& entry : io_map)
        if (address - entry.start < entry.end - entry.start) return entry.port;
    return no_port;
}

// Devices are up to date before the guest looks at one.
static u32 io_read(u32 address, u32 width) {
    const IoPort& port = io_port(address);
    const int steady = port.steady(address);
    // A steady register may skip the catch-up as long as no event has come in between; this is
    // what makes polling loops cheap.
    if (!steady || !no_event_since()) catch_up_for_read();
    io_access_count++;
    steady_read_count += steady != 0;
    const u32 value = port.read(address, width);
    // After the value is taken, as only then can the device move on. The zero deadline makes the
    // clock look for the next event afresh.
    if (port.read_changes(address)) set_event_deadline(0);
    return value;
}

// What was written may bring an event nearer than the deadline knows.
static void io_write(u32 address, u32 value, u32 width) {
    // Runs before the handler, while the device still has its old settings; the zero deadline
    // afterwards accounts for the new ones.
    schedule_next_event();
    io_access_count++;
    io_port(address).write(address, value, width);
    set_event_deadline(0);
}

// The narrow forms cut values on the way in and out, so a handler may return more bits than were
// asked for.
u32 io_read32(u32 address) { return io_read(address, 4); }
u32 io_read16(u32 address) { return io_read(address, 2) & 0xFFFF; }
u32 io_read8(u32 address) { return io_read(address, 1) & 0xFF; }
void io_write32(u32 address, u32 value) { io_write(address, value, 4); }
void io_write16(u32 address, u32 value) { io_write(address, value & 0xFFFF, 2); }
void io_write8(u32 address, u32 value) { io_write(address, value & 0xFF, 1); }

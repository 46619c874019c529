// The four registers, their FIFOs and the interrupt. A response shows in the flags at once, but raises the
// line only 5000 cycles later; a command written before the guest has acknowledged the last response waits
// in a queue.
#include "drive/cdrom_state.h"
#include "drive/cdrom_trace.h"

#include "base/environment.h"
#include "board/clock.h"
#include "board/event_ring.h"
#include "board/interrupts.h"

#include <algorithm>
#include <cstring>

// Connects the guest's four byte-wide registers to the drive and holds the state that the drive's
// files share. Writes are sorted by address and index; a command runs at once or is queued, and
// cdrom_respond stores its answer and sets the flags. cdrom_update_irq raises the line when the
// answer is due, once for each answer. The guest's acknowledge clears the flags, which lets
// through what has been waiting: the door error, a held sector, the second answer or the queued
// command.
CdromState cdrom;
CdromSettings cdrom_settings;

int cdrom_slot_unread(const CdromSectorSlot& slot) { return slot.position < slot.length; }

static CdromSectorSlot& data_fifo() { return cdrom.slots[cdrom.current_slot]; }

// Whether the guest, or DMA, can take `bytes` more of the sector.
static int data_ready(i32 bytes) {
    if (!(cdrom.request & 0x80)) return 0;
    const CdromSectorSlot& slot = data_fifo();
    // Counts reads from a used-up slot while a newer sector lies in another.
    if (!cdrom_slot_unread(slot) && cdrom.current_slot != cdrom.written_slot) cdrom_stats.stale_reads++;
    // With position 2046 of 2048 a single byte is ready, but not a word of four.
    return slot.position + bytes <= slot.length;
}

static u8 read_status() {
    // With index 0, no parameters, no answer, no data and nothing queued this gives 0x18: the
    // parameter FIFO is empty and has room.
    return (u8)(cdrom.index | (cdrom.parameter_count == 0) << 3 | (cdrom.parameter_count < 16) << 4 |
                (cdrom.response_position < cdrom.response_length) << 5 | data_ready(1) << 6 |
                (cdrom.queued != 0) << 7);
}

static u8 read_response() {
    // The guest has looked at the answer, so an acknowledge from now on is meant for it.
    cdrom.unseen = 0;
    return cdrom.response_position < cdrom.response_length ? cdrom.response[cdrom.response_position++] : 0;
}

static u8 read_data() {
    CdromSectorSlot& slot = data_fifo();
    return data_ready(1) ? slot.data[slot.position++] : 0;
}

static u8 read_interrupts() {
    // Index 0 and 2 show the enable bits, 1 and 3 the flags. The top three bits of the flags read
    // as ones, so INT3 shows as 0xE3.
    if (!(cdrom.index & 1)) return cdrom.irq_enable;
    cdrom.unseen = 0;
    return cdrom.irq_flags | 0xE0;
}

u8 cdrom_read(u32 address) {
    static u8 (*const registers[4])() = {read_status, read_response, read_data, read_interrupts};
    // An address below the first register wraps to a huge unsigned number, so one comparison
    // checks both ends.
    const u8 value = address - 0x1F801800 < 4 ? registers[address & 3]() : 0;
    cdrom_trace(CDROM_TRACE_REGISTER_READ, (i32)address, value, 1);
    return value;
}

static void write_index(u8 value) { cdrom.index = value & 3; }

static void write_command(u8 command) {
    if (!cdrom.irq_flags) {
        cdrom_execute_command(command);
        cdrom.unseen = 1;
        return;
    }
    // The queue holds one command, and a later one replaces it. Its parameters move along, so that
    // the FIFO is empty for the next command's.
    cdrom.queued_command = command;
    memcpy(cdrom.queued_parameters, cdrom.parameters, sizeof cdrom.parameters);
    cdrom.queued_count = cdrom.parameter_count;
    cdrom.queued = 1;
    cdrom.parameter_count = 0;
    cdrom_trace(CDROM_TRACE_QUEUED, 0, command, 0);
    cdrom_log_command(CDROM_TRACE_QUEUED, command, cdrom.queued_parameters, cdrom.queued_count);
}

void cdrom_run_queued_command() {
    if (!cdrom.queued || cdrom.irq_flags) return;
    memcpy(cdrom.parameters, cdrom.queued_parameters, sizeof cdrom.parameters);
    cdrom.parameter_count = cdrom.queued_count;
    cdrom.queued = 0;
    cdrom_execute_command(cdrom.queued_command);
}

static void write_parameter(u8 value) {
    if (cdrom.parameter_count < 16) cdrom.parameters[cdrom.parameter_count++] = value;
}

// Without bit 7 the sector goes back to its start, so that it can be read again.
static void write_request(u8 value) {
    cdrom.request = value;
    if (!(value & 0x80)) data_fifo().position = 0;
}

static void write_interrupt_enable(u8 value) { cdrom.irq_enable = value & 0x1F; }

// On the console the answer to a command takes its time. Flags that the guest clears before that, without
// having looked, are older ones.
static bool clears_older_flags() { return cdrom.unseen && cdrom.irq_due_cycle > cycle_counter; }

static void write_acknowledge(u8 value) {
    const u8 before = cdrom.irq_flags;
    // Ones in the value clear flags, so writing 7 acknowledges INT1 to INT7.
    if (!clears_older_flags()) cdrom.irq_flags &= ~value;
    // Only the step from set to clear frees the line for another answer. The door error is tried
    // first; if it goes out, it sets the flags again and the answers below keep waiting.
    if (before && !cdrom.irq_flags) {
        cdrom.irq_raised = 0;
        cdrom_raise_lid_open_error();
    }
    if (value & 0x40) cdrom.parameter_count = 0;
    // The held sector is announced a little later, not inside the acknowledge itself.
    // release_held_sector checks the flags again then.
    if (cdrom.int1_held && !cdrom.int1_release_cycle)
        cdrom.int1_release_cycle = cycle_counter + HELD_IRQ_DELAY;
    // The second answer must be tried before the queued command, since running a command cancels
    // it.
    cdrom_deliver_second_response();
    cdrom_run_queued_command();
    cdrom_update_irq();
}

static void write_volume_left_left(u8 value) { cdrom_settings.pending_volumes.left_left = value; }
static void write_volume_left_right(u8 value) { cdrom_settings.pending_volumes.left_right = value; }
static void write_volume_right_left(u8 value) { cdrom_settings.pending_volumes.right_left = value; }
static void write_volume_right_right(u8 value) { cdrom_settings.pending_volumes.right_right = value; }
static void write_apply_volumes(u8 value) {
    // Volumes written one at a time take effect together, so a half-changed set is never applied.
    if (value & 0x20) cdrom_settings.applied_volumes = cdrom_settings.pending_volumes;
}

static void write_ignored(u8) {}

void cdrom_write(u32 address, u32 value) {
    // The row is the register and the column the index: a write to 0x1F801803 with index 1 is an
    // acknowledge. write_index masks its value to 0 to 3, which keeps the lookup inside the table.
    static void (*const registers[4][4])(u8) = {
        {write_index, write_index, write_index, write_index},
        {write_command, write_ignored, write_ignored, write_volume_right_right},
        {write_parameter, write_interrupt_enable, write_volume_left_left, write_volume_right_left},
        {write_request, write_acknowledge, write_volume_left_right, write_apply_volumes},
    };
    cdrom_trace(CDROM_TRACE_REGISTER_WRITE, (i32)address, (i32)(value & 0xFF), 1);
    if (address - 0x1F801800 < 4) registers[address & 3][cdrom.index]((u8)value);
}

void cdrom_update_irq() {
    if (cdrom.irq_due_cycle > cycle_counter || !(cdrom.irq_flags & cdrom.irq_enable & 7) || cdrom.irq_raised)
        return;
    psx_raise_irq(IRQ_CDROM, cdrom.irq_flags);
    // Keeps the line from being raised again for the same answer; cdrom_respond and the
    // acknowledge clear it.
    cdrom.irq_raised = 1;
    cdrom.irq_sequence = cdrom.response_sequence;
    event_ring_append(EVENT_ISTAT_RAISE, IRQ_CDROM, 0);
    cdrom_trace(CDROM_TRACE_LINE_RAISED, 0, cdrom.irq_flags, 0);
    if (cdrom.irq_flags == INT_DATA_READY)
        cdrom_mark_sector(cdrom_stats.announced_record, STREAM_LINE_RAISED);
}

// The new answer replaces the old one, unread bytes included, so callers that must not overwrite
// an unacknowledged answer check irq_flags first. count isn't checked against the size of the
// buffer.
void cdrom_respond(u8 interrupt, const u8* bytes, i32 count) {
    memcpy(cdrom.response, bytes, (size_t)count);
    cdrom.response_position = 0;
    cdrom.response_length = count;
    cdrom.irq_flags = interrupt;
    cdrom.response_sequence++;
    cdrom.irq_raised = 0;
    cdrom.irq_due_cycle = cycle_counter + IRQ_DELAY;
    cdrom_trace(CDROM_TRACE_RESPONSE, 0, interrupt, 0);
    event_ring_append(EVENT_DEQ, EVENT_SOURCE_CDROM, interrupt);
    if (!(interrupt & cdrom.irq_enable & 7)) cdrom_trace(CDROM_TRACE_MASKED, 0, interrupt, 0);
    cdrom_update_irq();
}

void cdrom_respond(u8 interrupt, std::initializer_list<u8> bytes) {
    cdrom_respond(interrupt, bytes.begin(), (i32)bytes.size());
}

// A cycle already past gives 0, and a distance too great for i32 is capped.
i32 cdrom_cycles_until(u64 cycle) {
    return cycle > cycle_counter ? (i32)std::min<u64>(cycle - cycle_counter, INT32_MAX) : 0;
}

u32 cdrom_cycles_to_next_event(u32 i_mask_bits) {
    // ~0u means that nothing is coming. With the interrupt masked, no event of the drive could
    // interrupt the guest.
    if (!(i_mask_bits & 1 << IRQ_CDROM)) return ~0u;
    const bool line_to_raise = (cdrom.irq_flags & cdrom.irq_enable & 7) && !cdrom.irq_raised;
    u32 next = line_to_raise ? (u32)cdrom_cycles_until(cdrom.irq_due_cycle) : ~0u;
    if (cdrom.second_pending) {
        // A second answer that is overdue but blocked by flags adds no event, since the guest's
        // acknowledge will deliver it. With the flags clear it is due now.
        if (cdrom.second_deadline > cycle_counter)
            next = std::min(next, (u32)cdrom_cycles_until(cdrom.second_deadline));
        else if (!cdrom.irq_flags)
            next = 0;
    }
    if (cdrom.int1_release_cycle) next = std::min(next, (u32)cdrom_cycles_until(cdrom.int1_release_cycle));
    if (cdrom.reading && cdrom.sector_countdown >= 1 && !cdrom_route_waits())
        next = std::min(next, (u32)cdrom.sector_countdown);
    return next;
}

u32 cdrom_dma_word_ready() { return (u32)data_ready(4); }

u32 cdrom_dma_read_word() {
    if (!data_ready(4)) return 0;
    static const int traced = env_flag("PSX_CD_DMA_TRACE", 0);
    CdromSectorSlot& slot = data_fifo();
    u32 word;
    // Byte reads may have left the position unaligned, so the word is copied and not read through
    // a pointer.
    memcpy(&word, slot.data + slot.position, 4);
    slot.position += 4;
    if (traced) cdrom_trace(CDROM_TRACE_DMA_WORD, 0, (i32)word, 4);
    return word;
}

i32 cdrom_data_lba() { return cdrom.last_lba; }

u32 cdrom_dma_sector_words() {
    const i32 length = data_fifo().length;
    // Rounded up to whole words: 2048 bytes are 512. Before a slot has been filled, the size
    // follows from the mode.
    if (length) return (u32)(length + 3) / 4;
    return (cdrom.mode & MODE_WHOLE_SECTOR ? WHOLE_SECTOR_BYTES + 3 : 2048 + 3) / 4;
}

// Fills the logs from the controller's record; nothing reads them back into the machine.
#include "bus/dma_log.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/execution.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/dma_state.h"
#include "bus/memory_bus.h"
#include "drive/cdrom_trace.h"

#include <algorithm>

static TraceRing<DmaLogRecord, 16384> dma_log;
static TraceRing<CdDmaLogRecord, 8192> cd_dma_log;
static CdDmaLogRecord open_record;
static bool record_open;

static struct {
    i32 lba;
    u32 address, length;
} cd_dma_block_ring[65536];
static u32 block_count;

static DmaListStats list_stats;
static u64 list_start_cycle;
static u32 list_polls;

DmaLogBefore dma_log_before() { return {dma_read_dicr(), i_stat}; }

static DmaLogRecord& append(u32 kind, i32 channel, const DmaLogBefore& before) {
    const u64 sequence = dma_log.sequence;
    DmaLogRecord& record = dma_log.next();
    record = {};
    record.sequence = sequence;
    record.frame = (u32)frame_number;
    record.kind = kind;
    record.channel = channel;
    if (channel >= 0) {
        const DmaChannelRegs& regs = dma.channels[channel];
        record.madr = regs.madr;
        record.bcr = regs.bcr;
        record.chcr = regs.chcr;
    }
    record.dpcr = dma.dpcr;
    record.dicr_before = before.dicr;
    record.dicr_after = dma_read_dicr();
    record.i_stat_before = before.i_stat;
    record.i_stat_after = i_stat;
    record.function = current_function_pc;
    record.store_pc = store_pc;
    return record;
}

void dma_log_start(u32 channel, u32 words) { append('S', (i32)channel, dma_log_before()).words = words; }
void dma_log_done(const DmaLogBefore& before, u32 channel) { append('C', (i32)channel, before); }
void dma_log_dicr_write(const DmaLogBefore& before, u32 value, u32 byte_mask) {
    DmaLogRecord& record = append('W', -1, before);
    record.address = 0x1F8010F4;
    record.value = value;
    record.byte_mask = byte_mask;
}

u64 dma_get_log(const DmaLogRecord** ring) {
    if (ring) *ring = dma_log.records;
    return dma_log.sequence;
}
void dma_log_clear() { dma_log.clear(); }

// Display lists.

void dma_log_chcr_poll() {
    list_stats.chcr_polls++;
    list_stats.chcr_polls_in_list += dma.walker.active;
    list_polls += dma.walker.active;
}

void dma_log_list_start(int overlapping) {
    if (overlapping) {
        list_stats.overlapping_starts++;
        return;
    }
    list_stats.starts++;
    list_start_cycle = cycle_counter;
    list_polls = 0;
}

void dma_log_list_stride() { list_stats.strides++; }

void dma_log_list_end(int cancelled) {
    const DmaListWalker& walker = dma.walker;
    DmaListStats& stats = list_stats;
    stats.last_nodes = walker.nodes;
    stats.last_steps = walker.steps;
    stats.last_cycles = cycle_counter - list_start_cycle;
    stats.max_nodes = std::max(stats.max_nodes, stats.last_nodes);
    stats.max_steps = std::max(stats.max_steps, stats.last_steps);
    stats.max_cycles = std::max(stats.max_cycles, stats.last_cycles);
    if (!cancelled) {
        stats.completions++;
        return;
    }
    stats.cancels++;
    stats.cancel_records[stats.cancel_index++ % 8] = {store_pc,
                                                      dma.channels[DMA_GPU].chcr,
                                                      walker.nodes,
                                                      walker.steps,
                                                      (u32)std::min<u64>(stats.last_cycles, ~0u),
                                                      list_polls};
}

void dma_get_list_stats(DmaListStats* stats) {
    *stats = list_stats;
    stats->active = dma.walker.active;
    stats->start_pc = dma_channel_start_pc(DMA_GPU);
}

// Transfers out of the drive.

void cd_dma_log_open() {
    CdromDebugSnapshot drive;
    cdrom_get_debug_snapshot(&drive);
    const DmaChannelRegs& regs = dma.channels[DMA_CDROM];
    CdDmaLogRecord& record = open_record = {};
    record.sequence = cd_dma_log.sequence;
    record.frame_start = (u32)frame_number;
    record.address_start = dma.cdrom.target_address;
    record.words_planned = dma.cdrom.total_words;
    record.bcr = regs.bcr;
    record.chcr = regs.chcr;
    record.dpcr = dma.dpcr;
    record.dicr_start = dma_read_dicr();
    record.i_stat_start = i_stat;
    record.function = current_function_pc;
    record.store_pc = store_pc;
    record.sector_length = drive.data_length;
    record.position_start = drive.data_position;
    record.ready_start = drive.data_ready;
    record.mode = drive.mode;
    record.request = drive.request;
    record.drive_status = drive.status;
    record_open = true;
}

void cd_dma_log_word(u32 word) {
    if (!record_open) return;
    CdDmaLogRecord& record = open_record;
    if (record.first_count < CD_DMA_LOGGED_WORDS) record.first_words[record.first_count++] = word;
    if (record.last_count == CD_DMA_LOGGED_WORDS)
        std::copy(record.last_words + 1, record.last_words + CD_DMA_LOGGED_WORDS, record.last_words);
    else
        record.last_count++;
    record.last_words[record.last_count - 1] = word;
    record.words_moved++;
}

void cd_dma_log_close(int completed) {
    if (!record_open) return;
    CdromDebugSnapshot drive;
    cdrom_get_debug_snapshot(&drive);
    open_record.frame_end = (u32)frame_number;
    open_record.address_end = dma.channels[DMA_CDROM].madr;
    open_record.dicr_end = dma_read_dicr();
    open_record.i_stat_end = i_stat;
    open_record.position_end = drive.data_position;
    open_record.ready_end = drive.data_ready;
    open_record.completed = (u8)completed;
    cd_dma_log.next() = open_record;
    record_open = false;
}

void cd_dma_log_clear() {
    cd_dma_log.clear();
    record_open = false;
}

u64 cd_dma_get_log(const CdDmaLogRecord** ring) {
    if (ring) *ring = cd_dma_log.records;
    return cd_dma_log.sequence;
}

void cd_dma_note_block(i32 lba, u32 address, u32 length) {
    cd_dma_block_ring[block_count++ % std::size(cd_dma_block_ring)] = {lba, address, length};
}

u32 cd_dma_block_count() { return block_count; }
void cd_dma_block_get(u32 index, i32* lba, u32* address, u32* length) {
    *lba = -1;
    if (index >= block_count || block_count - index > std::size(cd_dma_block_ring)) return;
    const auto& block = cd_dma_block_ring[index % std::size(cd_dma_block_ring)];
    *lba = block.lba;
    *address = block.address;
    *length = block.length;
}

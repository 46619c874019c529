// Registers and commands of the movie decoder. A command runs as a whole when its last parameter has come;
// its output then waits until it has been read.
#include "movie/mdec.h"

#include "base/state_fields.h"
#include "board/clock.h"
#include "movie/mdec_state.h"

#include <algorithm>
#include <cstring>

// Collects command words into the parameter buffer, runs the command when its count is complete,
// and hands out the decoded bytes word by word. The first word of a command fixes how many 16-bit
// halves follow; quantiser and scale commands fill the tables that the decode command then uses.
// Decoded output that has not been read holds back further DMA input, which ties the two channels
// together. mdec_init comes first, since it sets the tables to known values and runs the
// self-test. A save state holds the registers and tables, then as much of both buffers as is in
// use.
MdecState mdec;
i16 mdec_input[MDEC_INPUT_HALVES];
u8 mdec_output[MDEC_OUTPUT_BYTES];
u64 mdec_last_decode_cycle = MDEC_NEVER;

// Drops a half-collected command, unread output and the statistics, but keeps the quantiser and
// scale tables.
static void reset_work() {
    mdec.work = {};
    mdec.work.depth = DEPTH_15BIT;
    mdec.work.block = 4;
}

void mdec_init() {
    mdec = {};
    reset_work();
    memset(mdec.luma_quant, 1, sizeof mdec.luma_quant);
    memset(mdec.chroma_quant, 1, sizeof mdec.chroma_quant);
    mdec_last_decode_cycle = MDEC_NEVER;
    // Has to come before the game sends a scale table: the test fills mdec.scale with its own
    // values and leaves it zeroed.
    mdec_self_test();
}

// Commands

static void install_quantisation() {
    memcpy(mdec.luma_quant, mdec_input, 64);
    // 32 halves are 64 bytes, so the second table begins at half 32. Without bit 0 just one table
    // was sent and it serves both.
    memcpy(mdec.chroma_quant, mdec.work.command & 1 ? mdec_input + 32 : mdec_input, 64);
}

static void install_scale() {
    // Stored with rows and columns swapped and without the lowest three bits: the value at index
    // 10 goes to scale[2][1], and 0x5A82 becomes 0x0B50.
    for (int i = 0; i < 64; i++) mdec.scale[i % 8][i / 8] = (i16)(mdec_input[i] >> 3);
}

static void mdec_execute() {
    // Numbers 0 and 4 to 7 have no handler. They do not get here, because start_command gives them
    // no parameters and so never marks them busy, and plausible() refuses them in a save state.
    static void (*const commands[])() = {nullptr, mdec_decode, install_quantisation, install_scale};
    commands[mdec.work.command >> 29]();
    mdec.work.busy = 0;
    // Cleared after the handler, as mdec_decode takes the amount of its input from received.
    mdec.work.expected = mdec.work.received = 0;
}

static void start_command(u32 word) {
    MdecState::Work& work = mdec.work;
    // In halves, indexed by the top three bits; the entries not listed are 0. For 0x30000020 the
    // number is 1 and the length 2 * 0x20 = 64 halves, with depth 2.
    const u32 lengths[8] = {0, 2 * (word & 0xFFFF), word & 1 ? 64u : 32u, 64};
    work.command = word;
    work.bit15 = word >> 25 & 1;
    work.signed_output = word >> 26 & 1;
    work.depth = word >> 27 & 3;
    work.block = 4;
    work.received = 0;
    work.expected = lengths[word >> 29];
    work.busy = work.expected != 0;
}

static void take_half(u32 half) {
    // start_command gives even counts, but a loaded state may hold an odd one; the upper half of
    // the last word is then dropped.
    if (mdec.work.received < mdec.work.expected) mdec_input[mdec.work.received++] = (i16)half;
}

void mdec_write_command(u32 word) {
    if (!mdec.work.busy) {
        start_command(word);
        return;
    }
    // The low half comes first in the stream.
    take_half(word);
    take_half(word >> 16);
    if (mdec.work.received == mdec.work.expected) mdec_execute();
}

int mdec_out_pending() { return mdec.work.output_position < mdec.work.output_length; }
int mdec_in_request() { return !mdec_out_pending(); }
void mdec_note_dma_words(u32 count) { mdec.work.statistics.dma_words += count; }

// Output is checked before each word, because the word that completes a picture makes output wait.
// If 64 words are offered and the 40th does so, the answer is 40 and the caller keeps the rest.
u32 mdec_dma_write(const u32* words, u32 count) {
    u32 taken = 0;
    while (taken < count && !mdec_out_pending()) mdec_write_command(words[taken++]);
    return taken;
}

// Registers

u32 mdec_read_output_word() {
    MdecState::Work& work = mdec.work;
    // The last word may be short: 6 bytes are read as 4 and then 2, with zeros above. Reading with
    // nothing left gives 0 and is counted as an empty read.
    const u32 bytes = std::min(work.output_length - work.output_position, 4u);
    u32 word = 0;
    memcpy(&word, mdec_output + work.output_position, bytes);
    work.output_position += bytes;
    work.statistics.output_words++;
    work.statistics.empty_reads += !bytes;
    if (work.output_position == work.output_length) work.output_position = work.output_length = 0;
    return word;
}

u32 mdec_get_status() {
    MdecState::Work& work = mdec.work;
    const u32 pending = mdec_out_pending(), empty = !pending, left = work.expected - work.received;
    // The low 16 bits are the words still missing, less one: 64 halves to come give 31, and an
    // idle decoder shows 0xFFFF. The two DMA request bits need both the matching buffer state and
    // the enable bit.
    work.last_status = (work.busy ? (left + 1) / 2 - 1 : 0xFFFF) | (work.block & 7u) << 16 |
                       (u32)work.bit15 << 23 | (u32)work.signed_output << 24 | (u32)work.depth << 25 |
                       (pending & work.dma_out) << 27 | (empty & work.dma_in) << 28 | (u32)work.busy << 29 |
                       pending << 30 | empty << 31;
    return work.last_status;
}

u32 mdec_read(u32 address) { return address & 7 ? mdec_get_status() : mdec_read_output_word(); }

static void write_control(u32 value) {
    // The reset clears the DMA enables too, so it must come before they are taken from the same
    // value.
    if (value >> 31) reset_work();
    mdec.work.dma_in = value >> 30 & 1;
    mdec.work.dma_out = value >> 29 & 1;
}

void mdec_write(u32 address, u32 value) { address & 7 ? write_control(value) : mdec_write_command(value); }

int mdec_decoded_recently(u32 tens_of_ms) {
    const u64 ten_ms = GUEST_CYCLES_PER_SECOND / 100;
    // "Never" needs its own test: subtracting (u64)-1000 wraps to the current cycle plus 1000,
    // which would look recent early in a run. The extra half unit makes 3 mean up to 35 ms.
    return mdec_last_decode_cycle != MDEC_NEVER &&
           cycle_counter - mdec_last_decode_cycle <= tens_of_ms * ten_ms + ten_ms / 2;
}

// Save states: a fixed part, then the parameters received and the output.

struct SavedMdec {
    u32 version;
    MdecState::Work work;
    u32 zeros[2];
    u8 reserved;
    u64 age; // of the last colour picture; all ones when there is none or it lies ahead
};

#define SAVED(...) STATE_FIELD(SavedMdec, __VA_ARGS__)
// Saving and loading walk the same arrays, so the order of the rows is the layout of the block.
static constexpr StateField saved_work[] = {SAVED(version, 1, 2),
                                            SAVED(work.command),
                                            SAVED(work.expected, 0, MDEC_INPUT_HALVES),
                                            SAVED(work.last_status),
                                            SAVED(work.statistics.macroblocks),
                                            SAVED(work.statistics.blocks),
                                            SAVED(work.statistics.stop_reason),
                                            SAVED(work.statistics.stop_position),
                                            SAVED(work.statistics.input_halves),
                                            SAVED(work.statistics.dma_words),
                                            SAVED(work.statistics.output_words),
                                            SAVED(work.statistics.empty_reads),
                                            SAVED(work.output_position),
                                            SAVED(zeros),
                                            SAVED(work.bit15, 0, 1),
                                            SAVED(work.signed_output, 0, 1),
                                            SAVED(work.depth, 0, 3),
                                            SAVED(work.block),
                                            SAVED(work.busy, 0, 1),
                                            SAVED(reserved),
                                            SAVED(work.dma_in, 0, 1),
                                            SAVED(work.dma_out, 0, 1)};
static constexpr StateField saved_tables[] = {
    STATE_FIELD(MdecState, luma_quant), STATE_FIELD(MdecState, chroma_quant), STATE_FIELD(MdecState, scale)};
// Kept last in the fixed part, as these lengths tell how many bytes of input and output follow.
static constexpr StateField saved_lengths[] = {SAVED(work.received, 0, MDEC_INPUT_HALVES),
                                               SAVED(work.output_length, 0, MDEC_OUTPUT_BYTES), SAVED(age)};

// 340 bytes are the fixed fields, of which 256 are the two quantiser tables and the scale table.
// Each collected half adds 2, so 10 halves without output make 360.
u32 mdec_state_size() { return 340 + 2 * mdec.work.received + mdec.work.output_length; }

void mdec_save_state(u8* block) {
    if (!block) return;
    SavedMdec saved{2, mdec.work, {}, 0, ~0ull};
    // An age and not a cycle number, so that loading can count back from whatever the counter is
    // then.
    if (mdec_last_decode_cycle != MDEC_NEVER && mdec_last_decode_cycle <= cycle_counter)
        saved.age = cycle_counter - mdec_last_decode_cycle;
    ByteWriter writer{block, block + mdec_state_size(), 0};
    state_fields_put(&writer, &saved, saved_work);
    state_fields_put(&writer, &mdec, saved_tables);
    state_fields_put(&writer, &saved, saved_lengths);
    byte_writer_put_bytes(&writer, mdec_input, 2 * mdec.work.received);
    byte_writer_put_bytes(&writer, mdec_output, mdec.work.output_length);
}

// A command that is being collected still lacks something, and nobody has read more than there is.
static bool plausible(const MdecState::Work& work) {
    // A busy state with another command number would lead mdec_execute to a handler that does not
    // exist.
    return work.output_position <= work.output_length &&
           (work.busy ? work.received < work.expected && work.command >> 29 >= 1 && work.command >> 29 <= 3
                      : work.received == 0);
}

int mdec_load_state(const u8* block, u32 size) {
    if (!block) return 0;
    SavedMdec saved{};
    MdecState tables{};
    ByteWriter reader{(u8*)block, (u8*)block + size, 0};
    // Everything is read into local copies first; the decoder is not touched until the last check
    // has passed.
    if (!state_fields_get(&reader, &saved, saved_work) || !state_fields_get(&reader, &tables, saved_tables) ||
        !state_fields_get(&reader, &saved, saved_lengths) || !plausible(saved.work))
        return 0;
    const u32 input_bytes = 2 * saved.work.received, output_bytes = saved.work.output_length;
    // Added in 64 bits so the sum cannot wrap, and checked before the copies into the live
    // buffers.
    if ((u64)(reader.end - reader.cur) < (u64)input_bytes + output_bytes) return 0;

    byte_writer_get_bytes(&reader, mdec_input, input_bytes);
    byte_writer_get_bytes(&reader, mdec_output, output_bytes);
    // Replaces the work part with an empty one as well, so the saved work has to be put in
    // afterwards.
    mdec = tables;
    mdec.work = saved.work;
    // Version 1 blocks may also say "none" with an age of 1000. An age above the counter would
    // wrap below zero.
    const bool none =
        saved.age == ~0ull || (saved.version == 1 && saved.age == 1000) || saved.age > cycle_counter;
    mdec_last_decode_cycle = none ? MDEC_NEVER : cycle_counter - saved.age;
    return 1;
}

// Fills the port's rings from the port's own record; nothing reads them back into the machine.
#include "ports/port_diagnostics.h"

#include "base/host_services.h"
#include "board/clock.h"
#include "board/execution.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "ports/controller_port_state.h"
#include "ports/port_trace.h"

#include <algorithm>

static PortDiagnostics diagnostics;

const PortDiagnostics& port_diagnostics() { return diagnostics; }
// The writable view, for the port's own code; reports get the const one above.
PortDiagnostics& port_counters() { return diagnostics; }

// The BIOS keeps the state of its own card driver there.
static u8 kernel_card_state() { return guest_ram[0x7514]; }

// Runs after the exchange: `before` is a copy from ahead of it, and `port` already holds the
// outcome.
void port_trace_exchange(const PortState& before, u8 sent) {
    ExchangeRecord& record = diagnostics.exchanges.next();
    // interrupted_card marks a byte before which a card command was under way and after which the
    // card is no longer the device. The countdown is clamped to fit its byte, so 300 is recorded
    // as 255.
    record = {.serial = port.last_ack_serial,
              .sent = sent,
              .reply = port.sio_rx_data,
              .card_state_before = (u8)before.memcard_state,
              .card_state_after = (u8)port.memcard_state,
              .device_before = (u8)before.sio_device,
              .device_after = (u8)port.sio_device,
              .ctrl = port.ctrl,
              .pc = store_pc,
              .interrupted_card = (u8)(before.memcard_state && port.sio_device != DEVICE_CARD),
              .ack_countdown = (u8)std::clamp(port.ack_countdown, 0, 255),
              .runtime_state = exception_state,
              .guest_byte = kernel_card_state(),
              .frame = (u32)frame_number,
              .channel_states = {(u8)port.channels[0].state, (u8)port.channels[1].state}};
    // Judged by value alone: a 0x01 that is ordinary data in that state counts as well.
    if (sent == 0x01 && before.memcard_state == 14) diagnostics.pad_byte_in_card_data++;
    diagnostics.card_highest_state = std::max(diagnostics.card_highest_state, port.memcard_state);
    if (!diagnostics.transaction_open) return;
    // The sequence already counts the open transaction, hence the -1. The mask matches the ring's
    // 0x10000 records: a sequence of 0x10001 leads to record 0.
    CardTransaction& transaction =
        diagnostics.transactions.records[(diagnostics.transactions.sequence - 1) & 0xFFFF];
    // Bytes past the 256th are not kept, and the count stays at 256.
    if (transaction.bytes < 256) {
        transaction.sent[transaction.bytes] = sent;
        transaction.received[transaction.bytes++] = port.sio_rx_data;
    }
}

static void trace_card(u32 type, u32 value) {
    diagnostics.card_trace.next() = {
        type, value, port.last_ack_serial, port.ctrl, psx_current_cycle(), (u32)port.memcard_state, store_pc};
}

void port_trace_data_write(u8 byte) {
    diagnostics.data_writes++;
    // Once a card has been addressed with the port selected, tracing stays armed; nothing here
    // disarms it.
    if ((port.ctrl & CTRL_SELECT) && byte == 0x81) diagnostics.card_trace_armed = 1;
    // Compares values, not positions, so a data byte of 0x52 is traced as an 'R' too.
    const bool command = byte == 0x81 || byte == 'R' || byte == 'S' || byte == 'W';
    if (diagnostics.card_trace_armed && command) trace_card(4, byte);
}

void port_trace_acknowledge(u32 i_stat_before) {
    // Read before next() advances it, so that the record carries its own number. The caller passes
    // the old i_stat because the current one may already include the interrupt.
    const u32 sequence = (u32)diagnostics.acknowledges.sequence;
    diagnostics.interrupts++;
    diagnostics.acknowledges.next() = {sequence,
                                       port.last_ack_serial,
                                       i_stat_before,
                                       i_stat,
                                       (u32)psx_current_cycle(),
                                       (u32)port.memcard_state,
                                       (u32)port.sio_device,
                                       port.ctrl,
                                       kernel_card_state(),
                                       port.last_ack_device,
                                       port.last_ack_port,
                                       port.last_ack_marker};
    if (diagnostics.card_trace_armed && port.last_ack_device == 1) trace_card(5, port.sio_rx_data);
}

// Opens the record to which port_trace_exchange adds bytes until card_diagnostics_end. If another
// selection comes first, the older record keeps zeros in its end fields.
void card_diagnostics_begin() {
    diagnostics.card_selections++;
    diagnostics.transaction_open = 1;
    const u32 sequence = (u32)diagnostics.transactions.sequence;
    CardTransaction& transaction = diagnostics.transactions.next();
    // The ring reuses its slots, so a record from an earlier round has to be wiped, above all its
    // byte count.
    transaction = {};
    transaction.sequence = sequence;
    transaction.serial_at_start = port.last_ack_serial;
    transaction.start_pc = store_pc;
    transaction.port = (u8)port.memcard_port;
}

void card_diagnostics_command(u8 command) {
    diagnostics.card_commands++;
    if (command == 'R') diagnostics.card_reads++;
}

void card_diagnostics_end(int end_code) {
    // Unlike the other trace entries, a completed read is recorded even when tracing isn't armed.
    if (end_code == CARD_COMPLETED && port.memcard_command == 'R') {
        diagnostics.card_reads_completed++;
        trace_card(0x5201, port.memcard_address);
    }
    if (end_code != CARD_COMPLETED) diagnostics.card_interrupted++;
    // The counters above also cover an end without an open record, so they can run ahead of the
    // transactions.
    if (!diagnostics.transaction_open) return;
    // From here on exchanges no longer join this record.
    diagnostics.transaction_open = 0;
    CardTransaction& transaction =
        diagnostics.transactions.records[(diagnostics.transactions.sequence - 1) & 0xFFFF];
    transaction.end_pc = store_pc;
    transaction.command = port.memcard_command;
    transaction.address = port.memcard_address;
    transaction.end_state = (u8)port.memcard_state;
    transaction.end_code = (u8)end_code;
}

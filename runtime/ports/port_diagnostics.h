// What the port remembers of its traffic: every byte exchanged, every acknowledge, every card command. Always
// recorded, read by reports and debuggers; nothing here changes what the guest sees.
#pragma once

#include "base/trace_ring.h"
#include "base/types.h"

struct ExchangeRecord {
    u32 serial;
    u8 sent, reply;
    u8 card_state_before, card_state_after;
    u8 device_before, device_after;
    u16 ctrl;
    u32 pc;
    u8 interrupted_card;
    u8 ack_countdown;
    u8 runtime_state; // a handler is running
    u8 guest_byte;    // at 0x7514: the kernel's own card state
    u32 frame;
    u8 channel_states[2];
};

struct AckRecord {
    u32 sequence, exchange_serial;
    u32 i_stat_before, i_stat_after;
    u32 cycle;
    u32 card_state, device;
    u16 ctrl;
    u8 guest_byte, device_tag, port, marker;
};

struct CardTraceRecord {
    u32 type; // 4 command byte, 5 acknowledge with interrupt, 0x5201 completed read
    u32 value;
    u32 exchange_serial;
    u32 ctrl;
    u64 cycle;
    u32 card_state, pc;
};

struct CardTransaction {
    u32 sequence, serial_at_start;
    u32 start_pc, end_pc;
    u8 port, command;
    u16 address;
    u8 end_state, end_code; // CardEnd
    u16 bytes;
    u8 sent[256], received[256];
};

struct PortDiagnostics {
    TraceRing<ExchangeRecord, 0x100000> exchanges;
    TraceRing<AckRecord, 0x100000> acknowledges;
    TraceRing<CardTraceRecord, 256> card_trace;
    TraceRing<CardTransaction, 0x10000> transactions;
    u8 card_trace_armed, transaction_open;
    u64 register_accesses, data_writes;
    u64 dropped_bytes, queued_bytes, overflowed_bytes, promoted_bytes;
    u64 interrupts, pad_byte_in_card_data;
    u64 card_selections, card_commands, card_reads, card_reads_completed, card_interrupted;
    i32 card_highest_state;
};

const PortDiagnostics& port_diagnostics();

void card_diagnostics_begin();
void card_diagnostics_command(u8 command);
void card_diagnostics_end(int end_code);

// What the controller port, its pads and its memory cards share among themselves. Nobody else includes this.
#pragma once

#include "base/types.h"

enum {
    STAT_TX_READY = 1,
    STAT_RX_READY = 2,
    STAT_TX_IDLE = 4,
    STAT_ACK = 0x80,
    STAT_IRQ = 0x200,
    STAT_IDLE = STAT_TX_READY | STAT_TX_IDLE,
    STAT_ANSWERED = STAT_IDLE | STAT_RX_READY,
};
enum {
    CTRL_TX_ENABLE = 1,
    CTRL_SELECT = 2,
    CTRL_ACKNOWLEDGE = 0x10,
    CTRL_RESET = 0x40,
    CTRL_ACK_IRQ = 0x1000
};
enum PortDevice { DEVICE_NONE, DEVICE_PAD, DEVICE_CARD };

// A card's part of the protocol; the command's fields are nonzero only while one is unfinished.
struct MemcardChannel {
    i32 state;
    u8 command;
    u16 address;
    u8 msb, lsb;
    u8 buffer[128];
    i32 index;
    u8 checksum;
    u8 flag; // 0x08 until the first write
};

// The guest's side, in the order of the save-state block.
struct PortState {
    u8 sio_tx_data, sio_rx_data;
    u16 stat, mode, ctrl, baud;

    u8 pad_analog_mode[2];
    u8 pad_connected; // bit per port
    i32 pad_step;     // 0 idle, 1 addressed, 2 replying
    i32 sio_selected_port;
    u8 pad_reply[8];
    u8 pad_reply_len, pad_reply_pos, pad_command;
    u8 pad_config_mode[2];
    i16 pad_mode_request[2]; // -1 = none, else the analog flag to take at the next transfer

    i32 memcard_state; // 0 = idle
    i32 memcard_port;
    u8 memcard_command;
    u16 memcard_address;
    u8 memcard_msb, memcard_lsb;
    u8 memcard_buffer[128];
    i32 memcard_index;
    u8 memcard_checksum, memcard_flag;
    MemcardChannel channels[2];
    i32 sio_device; // PortDevice that owns the selection

    i32 event_pending; // sio_event_pending as saved
    i32 tx_busy;
    u8 tx_byte;
    i32 tx_cycles_left;
    i32 tx_queued;
    u8 tx_queued_byte;
    i32 tx_irq, tx_queued_irq;
    i32 ack_pulse, ack_pulse_left, ack_pulse_irq;
    i32 transfer_kind, transfer_bytes;
    i32 ack_countdown_armed, ack_countdown;
    i32 stat_read_countdown; // STAT reads until the acknowledge bit drops

    u8 last_ack_device, last_ack_port, last_ack_marker, last_ack_card_state;
    u32 last_ack_serial;
    u8 pad_rumble_mapping[2][6];
    u8 pad_rumble_small[2], pad_rumble_large[2];
};

extern PortState port;
extern i32 pad_port; // the pad being answered, -1 = none; follows from the selected port

void port_state_loaded();

void pad_exchange_byte(u8 byte);
void pad_protocol_idle();
void pad_reset_state();

// One byte of a transfer that began with 0x81.
void memcard_exchange_byte(u8 byte);

// The card lets go of the port: its FLAG is kept, everything else of the command is dropped.
enum CardEnd {
    CARD_COMPLETED = 1,
    CARD_INTERRUPTED,
    CARD_PORT_RESET,
    CARD_CHANGED,
    CARD_REJECTED,
    CARD_RELEASED
};
void memcard_release(CardEnd reason);
// A byte for which no device was selected yet may continue a command that a loaded state left unfinished.
bool memcard_resume(u8 byte);

// Leaves the reply in the data register; a device that wants the next byte acknowledges.
inline void port_answer(u8 reply, bool acknowledge) {
    port.sio_rx_data = reply;
    port.stat |= STAT_ANSWERED | (acknowledge ? STAT_ACK : 0);
}

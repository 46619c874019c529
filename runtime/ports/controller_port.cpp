// Registers and timing of the controller port. A written byte travels for 1088 cycles; then the
// selected device answers, and if it wants more, its acknowledge pulse ends 170 cycles later. One more
// byte can wait meanwhile.
#include "ports/controller_port.h"

#include "base/environment.h"
#include "board/event_ring.h"
#include "board/interrupts.h"
#include "ports/controller_port_state.h"
#include "ports/port_trace.h"

#include <algorithm>

enum { EXCHANGE_CYCLES = 1088, ACK_CYCLES = 170 };

PortState port;
i32 sio_event_pending;
static u32 exchange_serial;

static bool outstanding() { return port.tx_busy || port.tx_queued || port.ack_pulse; }

static void clear_exchange() {
    port.tx_busy = port.tx_cycles_left = port.tx_irq = 0;
    port.tx_queued = port.tx_queued_irq = 0;
    port.ack_pulse = port.ack_pulse_left = port.ack_pulse_irq = 0;
    sio_event_pending = 0;
}

static void clear_transfer() {
    clear_exchange();
    port.transfer_kind = port.transfer_bytes = 0;
    port.ack_countdown_armed = port.ack_countdown = port.stat_read_countdown = 0;
}

void sio_reset() {
    port = {};
    exchange_serial = 0;
    sio_event_pending = 0;
    port.sio_rx_data = 0xFF;
    port.stat = STAT_IDLE;
    port.memcard_flag = port.channels[0].flag = port.channels[1].flag = 0x08;
    pad_reset_state();
}

// One byte to the selected device and one back

static void address_device(u8 byte) {
    port.sio_selected_port = port.ctrl >> 13 & 1;
    if (byte == 0x81) {
        memcard_exchange_byte(byte);
    } else if (byte == 0x01) {
        port.sio_device = DEVICE_PAD;
        pad_exchange_byte(byte);
    } else if (!memcard_resume(byte)) {
        port_answer(0xFF, false);
    }
}

static void sio_exchange_byte(u8 byte) {
    const PortState before = port;
    exchange_serial++;
    port.stat &= ~STAT_ACK;
    switch (port.sio_device) {
    case DEVICE_NONE: address_device(byte); break;
    case DEVICE_PAD: pad_exchange_byte(byte); break;
    default: memcard_exchange_byte(byte); break;
    }
    port.last_ack_device = port.sio_device == DEVICE_CARD ? 1 : 2;
    port.last_ack_port = (u8)port.sio_selected_port;
    port.last_ack_marker = 0xAA;
    port.last_ack_card_state = (u8)port.memcard_state;
    port.last_ack_serial = exchange_serial;
    port_trace_exchange(before, byte);
}

static void raise_port_interrupt(u32 detail) {
    const u32 before = i_stat;
    psx_raise_irq(IRQ_SIO0, 0);
    event_ring_append(EVENT_DEQ, EVENT_SOURCE_SIO, detail);
    port_trace_acknowledge(before);
}

static void begin_exchange(u8 byte, i32 irq) {
    port.tx_byte = byte;
    port.tx_busy = 1;
    port.tx_cycles_left = EXCHANGE_CYCLES;
    port.tx_irq = irq;
}

static void exchange_done() {
    port.tx_busy = 0;
    sio_exchange_byte(port.tx_byte);
    const bool acknowledged = port.stat & STAT_ACK;
    port.stat = (port.stat & ~STAT_ACK) | STAT_ANSWERED;
    if (acknowledged) {
        port.ack_pulse = 1;
        port.ack_pulse_left = ACK_CYCLES;
        port.ack_pulse_irq = port.tx_irq;
    }
    if (port.tx_queued) {
        port.tx_queued = 0;
        port.transfer_bytes++;
        port_counters().promoted_bytes++;
        begin_exchange(port.tx_queued_byte, port.tx_queued_irq);
    }
    sio_event_pending = outstanding();
}

static void pulse_done() {
    port.ack_pulse = 0;
    port.stat |= STAT_ACK;
    port.stat_read_countdown = 2;
    if (port.ack_pulse_irq || (port.ctrl & CTRL_ACK_IRQ)) {
        port.stat |= STAT_IRQ;
        raise_port_interrupt(0);
    }
    port.ack_pulse_irq = 0;
    sio_event_pending = outstanding();
}

void sio_advance_cycles(i32 cycles) {
    while (port.tx_busy || port.ack_pulse) {
        const bool exchange_first =
            port.tx_busy && (!port.ack_pulse || port.tx_cycles_left <= port.ack_pulse_left);
        const i32 step = std::max(exchange_first ? port.tx_cycles_left : port.ack_pulse_left, 0);
        const i32 passed = std::min(step, cycles);
        if (port.tx_busy) port.tx_cycles_left -= passed;
        if (port.ack_pulse) port.ack_pulse_left -= passed;
        if (step > cycles) return;
        cycles -= step;
        exchange_first ? exchange_done() : pulse_done();
    }
}

// An acknowledge counted in register accesses; only a loaded state can have one under way.
static void step_counted_acknowledge() {
    if (!port.ack_countdown_armed || port.ack_countdown <= 0 || --port.ack_countdown) return;
    port.ack_countdown_armed = 0;
    port.stat |= STAT_IDLE | STAT_ACK | STAT_IRQ;
    port.stat_read_countdown = 2;
    raise_port_interrupt(1);
}

void sio_sync(i32 cycles) {
    if (cycles > 0) sio_advance_cycles(cycles);
    step_counted_acknowledge();
}

u32 sio_cycles_to_next_event(u32 mask) {
    if (!(mask & 1 << IRQ_SIO0)) return ~0u;
    u32 next = ~0u;
    const auto consider = [&next](i32 armed, i32 cycles) {
        if (armed && cycles > 0) next = std::min(next, (u32)cycles);
    };
    consider(port.ack_countdown_armed, port.ack_countdown);
    consider(port.ack_pulse, port.ack_pulse_left);
    consider(port.tx_busy, port.tx_cycles_left);
    return next;
}

// Registers

// PSX_SIO_PAD_SYNC_RX=1: a pad's reply is there at once, and only its acknowledge takes the usual time.
static void exchange_at_once(u8 byte) {
    clear_exchange();
    port.transfer_bytes++;
    port.transfer_kind = 2;
    sio_exchange_byte(byte);
    if (!(port.stat & STAT_ACK) || !(port.ctrl & CTRL_ACK_IRQ)) {
        port.stat |= STAT_IDLE;
        return;
    }
    port.stat &= ~(STAT_IDLE | STAT_ACK);
    port.ack_pulse = port.ack_pulse_irq = 1;
    port.ack_pulse_left = EXCHANGE_CYCLES + ACK_CYCLES;
    sio_event_pending = 1;
    event_ring_append(EVENT_ENQ, EVENT_SOURCE_SIO, EXCHANGE_CYCLES + ACK_CYCLES);
}

static void write_data(u8 byte) {
    static const int pads_at_once =
        env_text("PSX_SIO_PAD_SYNC_RX") && *env_text("PSX_SIO_PAD_SYNC_RX") == '1';
    port.sio_tx_data = byte;
    port_trace_data_write(byte);
    if (!(port.ctrl & CTRL_TX_ENABLE)) {
        port_counters().dropped_bytes++;
        return;
    }
    const bool to_pad = byte == 0x01 || port.sio_device == DEVICE_PAD || port.transfer_kind == 2;
    if (pads_at_once && port.sio_device != DEVICE_CARD && to_pad) {
        exchange_at_once(byte);
        return;
    }
    if (!port.transfer_bytes) port.transfer_kind = byte == 0x81 ? 1 : byte == 0x01 ? 2 : 3;
    const i32 irq = port.ctrl & CTRL_ACK_IRQ ? 1 : 0;
    if (!port.tx_busy) {
        port.transfer_bytes++;
        begin_exchange(byte, irq);
        port.stat &= ~STAT_IDLE;
        sio_event_pending = 1;
    } else if (!port.tx_queued) {
        port.tx_queued = 1;
        port.tx_queued_byte = byte;
        port.tx_queued_irq = irq;
        port.stat &= ~STAT_TX_IDLE;
        port_counters().queued_bytes++;
    } else {
        port_counters().overflowed_bytes++;
    }
}

static void reset_by_ctrl() {
    memcard_release(CARD_PORT_RESET);
    pad_protocol_idle();
    clear_transfer();
    port.sio_device = DEVICE_NONE;
    port.sio_selected_port = 0;
    port.stat = STAT_IDLE;
    port.mode = port.ctrl = port.baud = 0;
}

static void write_ctrl(u16 value) {
    const u16 old = port.ctrl;
    port.ctrl = value;
    if (value & CTRL_ACKNOWLEDGE) {
        port.stat &= ~(STAT_ACK | STAT_IRQ);
        port.stat_read_countdown = 0;
    }
    if (value & CTRL_RESET) {
        reset_by_ctrl();
        return;
    }
    const u16 rising = value & ~old, falling = old & ~value;
    if (rising & CTRL_SELECT) port.transfer_kind = port.transfer_bytes = 0;
    if ((falling & CTRL_TX_ENABLE) && outstanding()) {
        clear_exchange();
        if (!(value & CTRL_SELECT)) port.transfer_kind = port.transfer_bytes = 0;
        port.stat |= STAT_IDLE;
    }
    if (falling & CTRL_SELECT) {
        memcard_release(CARD_RELEASED);
        pad_protocol_idle();
        port.sio_device = DEVICE_NONE;
        clear_transfer();
        port.stat |= STAT_IDLE;
    }
}

static u32 read_data() {
    port.stat &= ~STAT_RX_READY;
    return port.sio_rx_data;
}

// The acknowledge input drops by itself once the guest has seen it twice.
static u32 read_stat() {
    const u32 value = port.stat;
    if (port.stat_read_countdown > 0 && !--port.stat_read_countdown) port.stat &= ~STAT_ACK;
    return value;
}

static void count_access() { port_counters().register_accesses++; }

u32 sio_read(u32 address) {
    count_access();
    sio_sync(0);
    switch (address & 0xF) {
    case 0x0: return read_data();
    case 0x4: return read_stat();
    case 0x8: return port.mode;
    case 0xA: return port.ctrl;
    case 0xE: return port.baud;
    default: return 0;
    }
}

void sio_write(u32 address, u32 value) {
    count_access();
    switch (address & 0xF) {
    case 0x0: write_data((u8)value); break;
    case 0x8: port.mode = (u16)value; break;
    case 0xA: write_ctrl((u16)value); break;
    case 0xE: port.baud = (u16)value; break;
    }
    sio_sync(0);
}

// What the rest of the machine asks

int sio_reads_steady() { return port.stat_read_countdown <= 0 && !port.ack_countdown_armed; }

u32 sio_exchange_count() { return exchange_serial; }

int sio_transfer_busy() {
    return port.pad_step || port.memcard_state || port.channels[0].state || port.channels[1].state;
}

SioStatus sio_status() {
    return {port.stat, port.ctrl, port.memcard_state != 0, port_diagnostics().card_highest_state,
            (i32)port_diagnostics().data_writes};
}

void port_state_loaded() {
    exchange_serial = port.last_ack_serial;
    sio_event_pending = port.event_pending;
}

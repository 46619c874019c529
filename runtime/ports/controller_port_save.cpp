// The controller port's block of a save state: the whole protocol and timing of pads and cards, but neither
// the card images nor the host's input. A block is read into a copy, checked, and only then taken over.
#include "base/state_fields.h"
#include "ports/controller_port.h"
#include "ports/controller_port_state.h"

#include <cstring>

// Countdowns end at once when they are below 1; none is longer than the pulse of a reply that comes at once.
#define CYCLES -0x10000, 0x10000
#define FIELD(...) STATE_FIELD(PortState, __VA_ARGS__)

static constexpr StateField registers[] = {FIELD(sio_tx_data), FIELD(sio_rx_data), FIELD(stat),
                                           FIELD(mode),        FIELD(ctrl),        FIELD(baud)};

static constexpr StateField pad_transfer[] = {
    FIELD(pad_analog_mode), FIELD(pad_connected),   FIELD(pad_step, 0, 2), FIELD(sio_selected_port),
    FIELD(pad_reply),       FIELD(pad_reply_len),   FIELD(pad_reply_pos),  FIELD(pad_command),
    FIELD(pad_config_mode), FIELD(pad_mode_request)};

static constexpr StateField card_transfer[] = {FIELD(memcard_state, 0, 22), FIELD(memcard_port, 0, 1),
                                               FIELD(memcard_command),      FIELD(memcard_address),
                                               FIELD(memcard_msb),          FIELD(memcard_lsb),
                                               FIELD(memcard_buffer),       FIELD(memcard_index, 0, 128),
                                               FIELD(memcard_checksum),     FIELD(memcard_flag)};

static constexpr StateField channel[] = {
    STATE_FIELD(MemcardChannel, state, 0, 22),  STATE_FIELD(MemcardChannel, command),
    STATE_FIELD(MemcardChannel, address),       STATE_FIELD(MemcardChannel, msb),
    STATE_FIELD(MemcardChannel, lsb),           STATE_FIELD(MemcardChannel, buffer),
    STATE_FIELD(MemcardChannel, index, 0, 128), STATE_FIELD(MemcardChannel, checksum),
    STATE_FIELD(MemcardChannel, flag)};

static constexpr StateField device[] = {FIELD(sio_device, DEVICE_NONE, DEVICE_CARD)};

static constexpr StateField timing[] = {FIELD(event_pending),  FIELD(tx_busy),
                                        FIELD(tx_byte),        FIELD(tx_cycles_left, CYCLES),
                                        FIELD(tx_queued),      FIELD(tx_queued_byte),
                                        FIELD(tx_irq),         FIELD(tx_queued_irq),
                                        FIELD(ack_pulse),      FIELD(ack_pulse_left, CYCLES),
                                        FIELD(ack_pulse_irq),  FIELD(transfer_kind),
                                        FIELD(transfer_bytes), FIELD(ack_countdown_armed),
                                        FIELD(ack_countdown),  FIELD(stat_read_countdown)};

static constexpr StateField last_acknowledge[] = {FIELD(last_ack_device), FIELD(last_ack_port),
                                                  FIELD(last_ack_marker), FIELD(last_ack_card_state),
                                                  FIELD(last_ack_serial)};

static constexpr StateField rumble[] = {FIELD(pad_rumble_mapping), FIELD(pad_rumble_small),
                                        FIELD(pad_rumble_large)};

enum { BLOCK_BYTES = 557, BLOCK_BYTES_WITHOUT_RUMBLE = 541 };

// Visits the block's parts in order; `step` moves one list of fields of one record.
template <typename State, typename Step> static int each_part(State& state, bool with_rumble, Step step) {
    return step(&state, registers) && step(&state, pad_transfer) && step(&state, card_transfer) &&
           step(&state.channels[0], channel) && step(&state.channels[1], channel) && step(&state, device) &&
           step(&state, timing) && step(&state, last_acknowledge) && (!with_rumble || step(&state, rumble));
}

int sio_serialize(ByteWriter* writer) {
    PortState saved = port;
    saved.event_pending = sio_event_pending;
    return each_part(saved, true, [writer](const void* record, StateFields fields) {
        return state_fields_put(writer, record, fields);
    });
}

u32 sio_state_size() {
    ByteWriter count{};
    sio_serialize(&count);
    return (u32)count.size;
}

void sio_save_state(u8* buffer) {
    ByteWriter writer{buffer, buffer + sio_state_size(), 0};
    sio_serialize(&writer);
}

int sio_state_size_ok(const u8* data, u32 length) {
    return data && (length == BLOCK_BYTES || length == BLOCK_BYTES_WITHOUT_RUMBLE);
}

// Ends of the register, pad, card and timing parts and of the whole, for comparing two runs part by part.
void sio_state_group_offsets(u32 ends[5]) {
    ByteWriter count{};
    const StateField* group_ends[] = {registers, pad_transfer, device, timing, rumble};
    int group = 0;
    each_part(port, true, [&](const void* record, StateFields fields) {
        state_fields_put(&count, record, fields);
        if (fields.data() == group_ends[group]) ends[group++] = (u32)count.size;
        return 1;
    });
}

static void default_rumble(PortState& state) {
    for (auto& mapping : state.pad_rumble_mapping) {
        memset(mapping, 0xFF, sizeof mapping);
        mapping[0] = 0, mapping[1] = 1;
    }
}

int sio_load_state(const u8* data, u32 length) {
    if (!sio_state_size_ok(data, length)) return 0;
    PortState loaded{};
    ByteWriter reader{(u8*)data, (u8*)data + length, 0};
    const bool with_rumble = length == BLOCK_BYTES;
    const int read = each_part(loaded, with_rumble, [&reader](void* record, StateFields fields) {
        return state_fields_get(&reader, record, fields);
    });
    if (!read) return 0;
    if (!with_rumble) default_rumble(loaded);
    for (i16& request : loaded.pad_mode_request) request = (i8)request;
    const bool port_known = loaded.sio_selected_port == 0 || loaded.sio_selected_port == 1;
    pad_port = port_known ? loaded.sio_selected_port : -1;
    if (!port_known) loaded.sio_selected_port = 0;
    loaded.pad_connected = port.pad_connected; // what is plugged in is the player's doing
    port = loaded;
    if (port.pad_reply_len > sizeof port.pad_reply) pad_protocol_idle();
    port_state_loaded();
    return 1;
}

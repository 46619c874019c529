// Answers the pad side of a port transfer: 0x01 addresses the pad, the next byte is a command, and the reply
// to it goes back one byte at a time. The host's input comes in through the setters.
#include "ports/pads.h"

#include "ports/controller_port_state.h"

#include <cstring>
#include <initializer_list>

// Order of the four bytes kept per port; the setters store them this way, while replies send the
// right stick first.
enum { STICK_LX, STICK_LY, STICK_RX, STICK_RY };

// The host's side; not part of a save state.
struct PadInput {
    u8 sticks[2][4];
    u8 analog_capable[2];
    u16 gun_x[2];
};

static PadInput pad_input;
static u16 pad_gun_y[2];
static u16 pad_buttons[2];
// Set when command 0x44 passes 3 as its second parameter, cleared by 2 and by a reset. It holds
// back the host's requests, but pad_set_analog_mode changes the mode regardless.
static u8 pad_mode_locked[2]; // by the game
static u8 pad_light_gun[2];
// While set, configuration commands are answered without entering configuration mode, and the game
// can't change the mode.
static i32 pad_fixed_mode;

// Port of the pad addressed last, or -1 after pad_reset_state. It stays set between transfers, so
// pad_step tells whether one is running.
i32 pad_port = -1;

// With step 0 the next byte is taken as an address. The bytes in pad_reply stay but can't go out,
// since their length is 0.
void pad_protocol_idle() {
    port.pad_step = 0;
    port.pad_reply_len = port.pad_reply_pos = port.pad_command = 0;
}

static void stop_motors(u32 index) { port.pad_rumble_small[index] = port.pad_rumble_large[index] = 0; }

// A mapping of 0xFF ties no parameter to a motor, because take_parameter looks only for 0 and 1. A
// request of -1 means none is waiting.
static void reset_port(u32 index) {
    port.pad_analog_mode[index] = port.pad_config_mode[index] = 0;
    port.pad_mode_request[index] = -1;
    memset(port.pad_rumble_mapping[index], 0xFF, sizeof port.pad_rumble_mapping[index]);
    stop_motors(index);
    memset(pad_input.sticks[index], 0x80, sizeof pad_input.sticks[index]);
    pad_input.analog_capable[index] = 1;
    pad_buttons[index] = 0xFFFF;
    pad_mode_locked[index] = 0;
}

// Leaves both ports empty, unlike pad_reset_ports, which plugs in both pads: its 3 is bit 0 and
// bit 1.
void pad_reset_state() {
    pad_protocol_idle();
    pad_port = -1;
    port.pad_connected = 0;
    for (u32 index : {0, 1}) reset_port(index);
}

void pad_reset_ports() {
    pad_protocol_idle();
    pad_port = port.sio_selected_port = 0;
    memset(port.pad_reply, 0, sizeof port.pad_reply);
    if (port.sio_device == DEVICE_PAD) port.sio_device = DEVICE_NONE;
    for (u32 index : {0, 1}) reset_port(index);
    port.pad_connected = 3;
}

// The host's side

void pad_set_buttons(u32 index, u16 buttons) {
    if (index < 2) pad_buttons[index] = buttons;
}

void pad_set_sticks(u32 index, u8 lx, u8 ly, u8 rx, u8 ry) {
    const u8 sticks[4] = {lx, ly, rx, ry};
    if (index < 2) memcpy(pad_input.sticks[index], sticks, sizeof sticks);
}

// Takes effect at once, even in the middle of a transfer, and drops a waiting request that would
// otherwise undo it.
void pad_set_analog_mode(u32 index, int analog, u8 lx, u8 ly, u8 rx, u8 ry) {
    if (index > 1) return;
    port.pad_analog_mode[index] = analog != 0;
    port.pad_mode_request[index] = -1;
    pad_set_sticks(index, lx, ly, rx, ry);
}

void pad_request_analog_mode(u32 index, int analog) {
    if (index > 1) return;
    const i16 wanted = analog != 0;
    // Asking for the current mode cancels a waiting request. With mode 0, asking for 1 stores 1,
    // and asking for 0 before the next transfer stores -1 again.
    port.pad_mode_request[index] = port.pad_analog_mode[index] == wanted ? -1 : wanted;
}

void pad_set_analog_capable(u32 index, int capable) {
    if (index > 1) return;
    pad_input.analog_capable[index] = capable != 0;
    if (capable) return;
    // Configuration mode has to end here: prepare_reply no longer answers 0x43 for such a pad, so
    // the game couldn't leave it.
    port.pad_config_mode[index] = 0;
    stop_motors(index);
}

void pad_set_connected(u32 index, int connected) {
    if (index > 1) return;
    // A light gun keeps its port connected whatever the host asks for.
    if (connected || pad_light_gun[index]) {
        port.pad_connected |= 1 << index;
    } else {
        port.pad_connected &= ~(1 << index);
        stop_motors(index);
    }
}

void pad_set_light_gun(u32 index, int light_gun) {
    if (index > 1) return;
    pad_light_gun[index] = light_gun != 0;
    if (!light_gun) return;
    port.pad_connected |= 1 << index;
    // The gun answers 0x42 alone, so no command could end configuration mode any more.
    port.pad_config_mode[index] = 0;
    stop_motors(index);
}

void pad_set_light_gun_position(u32 index, u16 x, u16 y) {
    if (index > 1) return;
    pad_input.gun_x[index] = x;
    pad_gun_y[index] = y;
}

void pad_set_fixed_mode(int fixed) {
    pad_fixed_mode = fixed != 0;
    port.pad_config_mode[0] = port.pad_config_mode[1] = 0;
}

int pad_is_connected(u32 index) { return index < 2 && (port.pad_connected >> index & 1); }

void pad_get_rumble(u32 index, u8* small, u8* large) {
    const bool connected = pad_is_connected(index);
    if (small) *small = connected ? port.pad_rumble_small[index] : 0;
    if (large) *large = connected ? port.pad_rumble_large[index] : 0;
}

u16 pad_get_buttons(u32 index) { return index < 2 ? pad_buttons[index] : 0xFFFF; }
int pad_get_analog_mode(u32 index) { return index < 2 ? port.pad_analog_mode[index] : 0; }
int pad_get_wanted_analog_mode(u32 index) {
    const bool requested = index < 2 && port.pad_mode_request[index] >= 0;
    return requested ? port.pad_mode_request[index] : pad_get_analog_mode(index);
}
int pad_is_light_gun(u32 index) { return index < 2 && pad_light_gun[index]; }

void pad_get_sticks(u32 index, u8* sticks) {
    if (!sticks) return;
    if (index < 2) {
        memcpy(sticks, pad_input.sticks[index], 4);
    } else {
        memset(sticks, 0x80, 4);
    }
}

// The protocol

static void reply(std::initializer_list<u8> bytes) {
    // The length doubles as the sign that the command was known; take_command tests it.
    memcpy(port.pad_reply, bytes.begin(), bytes.size());
    port.pad_reply_len = (u8)bytes.size();
}

static void abort_transfer() {
    pad_protocol_idle();
    port_answer(0xFF, false);
}

static void reply_with_input(u8 id) {
    const u8* sticks = pad_input.sticks[pad_port];
    // The low nibble of the id counts the 16-bit units after 0x5A: 0x41 has one, the buttons,
    // while 0x73 and 0xF3 have three, with the sticks.
    const u8 low = (u8)pad_buttons[pad_port], high = (u8)(pad_buttons[pad_port] >> 8);
    if (id == 0x41) {
        reply({id, 0x5A, low, high});
    } else {
        reply({id, 0x5A, low, high, sticks[STICK_RX], sticks[STICK_RY], sticks[STICK_LX], sticks[STICK_LY]});
    }
}

static void reply_with_aim() {
    const u16 buttons = pad_buttons[pad_port], x = pad_input.gun_x[pad_port], y = pad_gun_y[pad_port];
    // Each value goes out low byte first: an x of 0x0123 is sent as 0x23, 0x01.
    reply({0x63, 0x5A, (u8)buttons, (u8)(buttons >> 8), (u8)x, (u8)(x >> 8), (u8)y, (u8)(y >> 8)});
}

static void reply_to_configuration(u8 command) {
    // The reply to 0x4D is a copy of the old mapping, so take_parameter can overwrite the mapping
    // while that copy is still going out.
    const u8* map = port.pad_rumble_mapping[pad_port];
    switch (command) {
    case 0x45: reply({0xF3, 0x5A, 3, port.pad_analog_mode[pad_port], 1, 2, 1, 0}); break;
    case 0x46: reply({0xF3, 0x5A, 0, 0, 1, 2, 0, 0x0A}); break;
    case 0x47: reply({0xF3, 0x5A, 0, 0, 2, 0, 1, 0}); break;
    case 0x4C: reply({0xF3, 0x5A, 0, 0, 0, 4, 0, 0}); break;
    case 0x4D:
        if (!pad_fixed_mode) {
            reply({0xF3, 0x5A, map[0], map[1], map[2], map[3], map[4], map[5]});
            break;
        }
        [[fallthrough]];
    default: reply({0xF3, 0x5A, 0, 0, 0, 0, 0, 0}); break;
    }
}

// Leaves the reply's length 0 when the device doesn't know the command.
static void prepare_reply(u8 command) {
    const bool configuring = port.pad_config_mode[pad_port], capable = pad_input.analog_capable[pad_port];
    // Configuration mode outranks the analog mode in the id, so even a plain 0x42 is then answered
    // with 0xF3 and the sticks.
    const u8 id = configuring ? 0xF3 : port.pad_analog_mode[pad_port] ? 0x73 : 0x41;
    if (pad_light_gun[pad_port]) {
        if (command == 0x42) reply_with_aim();
    } else if (command == 0x42 || (command == 0x43 && capable && !configuring && !pad_fixed_mode)) {
        // Outside configuration mode 0x43 is answered like a poll, so the game gets the buttons
        // with the very command that enters the mode.
        reply_with_input(id);
    } else if (capable) {
        const bool always =
            command == 0x43 || (command >= 0x45 && command <= 0x47) || command == 0x4C || command == 0x4D;
        const bool when_free = command == 0x44 || command == 0x4F;
        // In fixed mode the first group is answered at any time and 0x44 and 0x4F not at all;
        // otherwise both groups need configuration mode.
        if (pad_fixed_mode ? always : configuring && (always || when_free)) reply_to_configuration(command);
    }
}

static void take_mode_request(u32 index) {
    i16& request = port.pad_mode_request[index];
    // A request that can't be taken yet stays waiting and is tried again at the next address byte.
    if (request < 0 || port.pad_config_mode[index] || pad_mode_locked[index]) return;
    port.pad_analog_mode[index] = request != 0;
    request = -1;
}

static void take_address(u8 byte) {
    // Done for both ports at any address byte, even one for another device. Between transfers is
    // the one place where a new mode can't change the id or length of a reply under way.
    for (u32 index : {0, 1}) take_mode_request(index);
    if (byte != 0x01 || !pad_is_connected((u32)port.sio_selected_port)) {
        port_answer(0xFF, false);
        return;
    }
    pad_port = port.sio_selected_port;
    port.pad_step = 1;
    port_answer(0xFF, true);
}

static void take_command(u8 byte) {
    // Has to be cleared first, because prepare_reply reports an unknown command by leaving it
    // alone. The pad is checked again since it may have been unplugged after its address.
    port.pad_reply_len = 0;
    if (pad_port >= 0 && pad_is_connected((u32)pad_port)) prepare_reply(byte);
    if (!port.pad_reply_len) {
        abort_transfer();
        return;
    }
    port.pad_command = byte;
    // Byte 0, the id, leaves with this answer, so the next one starts at 0x5A.
    port.pad_reply_pos = 1;
    port.pad_step = 2;
    port_answer(port.pad_reply[0], true);
}

// Position 2 is the first byte after 0x5A.
static void take_parameter(u8 byte) {
    const u32 position = port.pad_reply_pos;
    if (position >= 2 && position < 8) {
        // Positions 2 to 7 belong to mapping entries 0 to 5. If entry 1 holds 1, the byte sent at
        // position 3 of a 0x42 drives the large motor.
        u8& mapping = port.pad_rumble_mapping[pad_port][position - 2];
        if (port.pad_command == 0x42 && mapping == 0) port.pad_rumble_small[pad_port] = byte;
        if (port.pad_command == 0x42 && mapping == 1) port.pad_rumble_large[pad_port] = byte;
        if (port.pad_command == 0x4D) mapping = byte;
    }
    // Rumble and its mapping work in fixed mode too; only the mode changes below are refused.
    if (pad_fixed_mode) return;
    // 1 enters configuration mode and any other value leaves it.
    if (port.pad_command == 0x43 && position == 2) port.pad_config_mode[pad_port] = byte == 1;
    if (port.pad_command == 0x44 && position == 2) {
        port.pad_analog_mode[pad_port] = byte == 1;
        port.pad_mode_request[pad_port] = -1;
    }
    // Other values leave the lock as it was.
    if (port.pad_command == 0x44 && position == 3 && (byte == 2 || byte == 3))
        pad_mode_locked[pad_port] = byte == 3;
}

static void send_reply(u8 byte) {
    if (pad_port < 0 || port.pad_reply_pos >= port.pad_reply_len) {
        abort_transfer();
        return;
    }
    // Must run before the position moves on, since it pairs the incoming byte with the reply byte
    // that goes out in exchange.
    take_parameter(byte);
    const u8 answer = port.pad_reply[port.pad_reply_pos++];
    const bool more = port.pad_reply_pos < port.pad_reply_len;
    // After the last byte the next one is an address again. A reply of 4 bytes ends when position
    // 3 has been sent.
    if (!more) port.pad_step = 0;
    port_answer(answer, more);
}

void pad_exchange_byte(u8 byte) {
    switch (port.pad_step) {
    case 0: take_address(byte); break;
    case 1: take_command(byte); break;
    default: send_reply(byte); break;
    }
}

/* Talks to the pads itself, since the BIOS neither reads sticks of every pad nor moves motors. A pad answers
 * each byte with one of its own, and acknowledges all but the last. */
#include "pads.h"

#include "hardware.h"

enum { SELECT = 0x1003, SECOND_PORT = 0x2000, ACKNOWLEDGE = 0x10, RECEIVED = 2, ACK_INPUT = 0x80 };
enum { POLL = 0x42, CONFIGURE = 0x43, MAP_MOTORS = 0x4D };

struct pad pads[2];
struct player player;
static u8 known_kind[2]; /* whose motors were set up */
static u8 answer[8];     /* kind, 0x5A, then up to six */

static void select(int port) {
    SIO_MODE = 0x000D; /* 8 bits, no parity */
    SIO_BAUD = 0x0088; /* 250 kHz */
    SIO_CTRL = (u16)(SELECT | (port ? SECOND_PORT : 0));
    for (volatile int i = 0; i < 30; i++) {
    }
}

/* -1 when nobody acknowledges. */
static int exchange(int port, int byte) {
    acknowledge_interrupt(IRQ_SIO0);
    SIO_DATA = (u8)byte;
    for (int i = 0; i < 500 && !(SIO_STAT & RECEIVED); i++) {
    }
    const int reply = SIO_DATA;
    for (int i = 0; i < 100; i++)
        if (I_STAT & 1u << IRQ_SIO0) {
            while (SIO_STAT & ACK_INPUT && i++ < 200) {
            }
            SIO_CTRL = (u16)(SELECT | ACKNOWLEDGE | (port ? SECOND_PORT : 0));
            acknowledge_interrupt(IRQ_SIO0);
            return reply;
        }
    return ~reply;
}

/* Sends a command with its parameters; the answer's kind is 0 when nothing is plugged in. */
static int ask(int port, int command, const u8 parameters[6]) {
    select(port);
    int count = 0, length = 2;
    if (exchange(port, 0x01) >= 0) {
        for (int reply = 0; count < length && reply >= 0; count++) {
            reply = exchange(port, count == 0 ? command : count == 1 ? 0 : parameters[count - 2]);
            answer[count] = (u8)(reply < 0 ? ~reply : reply);
            if (count == 0) length = 2 + 2 * (reply & 15 && (reply & 15) < 4 ? reply & 15 : 3);
        }
    }
    SIO_CTRL = 0;
    return count > 3 && answer[1] == 0x5A ? answer[0] : PAD_NONE;
}

/* The first parameter byte of a poll moves the small motor, the second one the large. Pads without motors
 * don't know these commands and stay silent. */
static void set_up_motors(int port) {
    static const u8 on[6] = {1}, off[6], map[6] = {0, 1, 0xFF, 0xFF, 0xFF, 0xFF};
    if (!ask(port, CONFIGURE, on)) return;
    ask(port, MAP_MOTORS, map);
    ask(port, CONFIGURE, off);
}

static void read_pad(int port) {
    struct pad* pad = &pads[port];
    const u8 motors[6] = {pad->small_motor, pad->large_motor};
    const u16 before = pad->buttons;
    pad->kind = (u8)ask(port, POLL, motors);
    pad->buttons = pad->kind ? (u16) ~(answer[2] | answer[3] << 8) : 0;
    pad->pressed =
        known_kind[port] ? pad->buttons & ~before : 0; /* not what was held while it was plugged in */
    pad->aim_x = (u16)(answer[4] | answer[5] << 8);
    pad->aim_y = (u16)(answer[6] | answer[7] << 8);
    pad->right_x = pad->right_y = pad->left_x = pad->left_y = 128;
    if (pad->kind == PAD_ANALOG) memcpy(&pad->right_x, answer + 4, 4);
    if (pad->kind == known_kind[port]) return;
    known_kind[port] = pad->kind;
    if (pad->kind == PAD_DIGITAL || pad->kind == PAD_ANALOG) set_up_motors(port);
}

void pads_read(void) {
    const u32 status = disable_interrupts(); /* the exchange has to keep its pace */
    player = (struct player){0, 0, 0};
    for (int port = 0; port < 2; port++) {
        const int was_there = known_kind[port] != PAD_NONE;
        read_pad(port);
        player.buttons |= pads[port].buttons;
        player.pressed |= pads[port].pressed;
        player.unplugged |= was_there && !pads[port].kind;
    }
    restore_interrupts(status);
}

void player_rumble(int small, int large) {
    for (int port = 0; port < 2; port++) {
        pads[port].small_motor = (u8)small;
        pads[port].large_motor = (u8)large;
    }
}

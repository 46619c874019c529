/* One byte at a time to and from the pads and memory cards. A device answers each byte but its last with a
   pulse on /ACK, which sets interrupt 7. */
#include "hardware.h"
#include "kernel.h"

enum {
    CTRL_SELECT = 0x1003,
    CTRL_ACKNOWLEDGE = 0x0010,
    CTRL_PORT2 = 0x2000
}; /* select: with interrupt on /ACK */
enum { STAT_RECEIVED = 0x02, STAT_ACK = 0x80 };

static u16 control;

void port_select(int port) {
    SIO_MODE = 0x000D; /* 8 bits, no parity */
    SIO_BAUD = 0x0088; /* 250 kHz */
    control = CTRL_SELECT | (port & 1 ? CTRL_PORT2 : 0);
    SIO_CTRL = control;
    port_acknowledge();
    for (int i = 0; i < 100; i++) __asm__ volatile(""); /* devices need a moment to notice */
}

void port_release(void) {
    SIO_CTRL = 0;
    acknowledge_interrupt(IRQ_SIO0);
}

/* A device holds /ACK low for about 100 cycles, and until then the port's own flag can't be cleared. */
void port_acknowledge(void) {
    for (int i = 0; i < 50 && SIO_STAT & STAT_ACK; i++) {
    }
    acknowledge_interrupt(IRQ_SIO0);
    SIO_CTRL = control | CTRL_ACKNOWLEDGE;
}

void port_send(int byte) { SIO_DATA = byte; }

int port_receive(void) {
    for (int i = 0; i < 500 && !(SIO_STAT & STAT_RECEIVED); i++) {
    }
    return SIO_DATA;
}

int port_exchange(int byte) {
    port_send(byte);
    int reply = port_receive();
    for (int i = 0; i < 150; i++)
        if (I_STAT & 1u << IRQ_SIO0) {
            port_acknowledge();
            return reply;
        }
    return -1;
}

/* Registers of the console that the BIOS uses, and the processor's interrupt switch. */
#ifndef HARDWARE_H
#define HARDWARE_H

#include "bios_calls.h"

#define REGISTER8(address) (*(volatile u8*)(address))
#define REGISTER16(address) (*(volatile u16*)(address))
#define REGISTER32(address) (*(volatile u32*)(address))

#define RAM_SIZE REGISTER32(0x1F801060)

/* Writing 0 to a bit of I_STAT acknowledges it. */
#define I_STAT REGISTER32(0x1F801070)
#define I_MASK REGISTER32(0x1F801074)
enum {
    IRQ_VBLANK,
    IRQ_GPU,
    IRQ_CD,
    IRQ_DMA,
    IRQ_TIMER0,
    IRQ_TIMER1,
    IRQ_TIMER2,
    IRQ_SIO0,
    IRQ_SIO1,
    IRQ_SPU,
    IRQ_PIO
};

static inline int interrupt_pending(int irq) { return I_STAT & I_MASK & (1u << irq); }
static inline void acknowledge_interrupt(int irq) { I_STAT = ~(1u << irq); }

#define SIO_DATA REGISTER8(0x1F801040)
#define SIO_STAT REGISTER16(0x1F801044)
#define SIO_MODE REGISTER16(0x1F801048)
#define SIO_CTRL REGISTER16(0x1F80104A)
#define SIO_BAUD REGISTER16(0x1F80104E)

enum { DMA_GPU = 2, DMA_CD = 3, DMA_SPU, DMA_PIO };
#define DMA_ADDRESS(channel) REGISTER32(0x1F801080 + 16 * (channel))
#define DMA_BLOCKS(channel) REGISTER32(0x1F801084 + 16 * (channel))
#define DMA_CONTROL(channel) REGISTER32(0x1F801088 + 16 * (channel))
#define DMA_BUSY 0x01000000u
#define DPCR REGISTER32(0x1F8010F0)
#define DICR REGISTER32(0x1F8010F4)

#define TIMER_COUNT(timer) REGISTER32(0x1F801100 + 16 * (timer))
#define TIMER_MODE(timer) REGISTER32(0x1F801104 + 16 * (timer))
#define TIMER_TARGET(timer) REGISTER32(0x1F801108 + 16 * (timer))

/* The meaning of the last three depends on the index written to the first. */
#define CD_INDEX REGISTER8(0x1F801800)
#define CD_COMMAND REGISTER8(0x1F801801)
#define CD_PARAMETER REGISTER8(0x1F801802)
#define CD_REQUEST REGISTER8(0x1F801803)

#define GP0 REGISTER32(0x1F801810)
#define GP1 REGISTER32(0x1F801814)

static inline u32 read_status(void) {
    u32 status;
    __asm__ volatile("mfc0 %0, $12\n\tnop" : "=r"(status));
    return status;
}
static inline void write_status(u32 status) {
    __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" ::"r"(status) : "memory");
}

/* Interrupts off; the result goes to restore_interrupts. */
static inline u32 disable_interrupts(void) {
    u32 status = read_status();
    write_status(status & ~1u);
    return status;
}
static inline void restore_interrupts(u32 status) { write_status(status); }

#endif

/* The first instructions after power-on: set the buses up, copy the kernel into RAM and go on in boot.c.

   This is the BIOS of the Pindle Dashmire project itself. It was written from a description of what programs
   expect of the console, and contains no part of any other BIOS. */
#include "registers.h"

    .set noreorder

    .section .reset, "ax"
    .globl reset
reset:
    j       start
    nop

    .org    0x100
    .globl  rom_date
rom_date:
    .word   0x20251201
    .org    0x108
    .globl  rom_version
rom_version:
    .asciz  "OPENBIOS 1.0, the Pindle Dashmire project's own"

/* Exceptions before the kernel has its handler: system calls return, anything else stops here. */
    .org    0x180
boot_exception:
    mfc0    k0, $13
    nop
    andi    k0, k0, 0x7C
    xori    k0, k0, 8 << 2
1:  bnez    k0, 1b
    nop
    mfc0    k0, $14
    nop
    addiu   k0, k0, 4
    jr      k0
    rfe

    .macro set_register address, value
    li      t0, \address
    li      t1, \value
    sw      t1, 0(t0)
    .endm

start:
    set_register 0x1F801010, 0x0013243F     /* ROM: 512 KB, as fast as it goes */
    set_register 0x1F801060, 0x00000B88     /* 2 MB of RAM */
    set_register 0x1F801000, 0x1F000000     /* places and speeds of the other buses */
    set_register 0x1F801004, 0x1F802000
    set_register 0x1F801008, 0x0013243F
    set_register 0x1F80100C, 0x00003022
    set_register 0x1F801014, 0x200931E1
    set_register 0x1F801018, 0x00020843
    set_register 0x1F80101C, 0x00070777
    set_register 0x1F801020, 0x00031125
    set_register 0xFFFE0130, 0x0001E988     /* caches on */
    mtc0    zero, $13
    set_register 0x1F801074, 0              /* no interrupts yet */
    set_register 0x1F801070, 0

    la      t0, kernel_image
    la      t1, kernel_image_end
    li      t2, 0xA0000500
1:  lw      t3, 0(t0)
    lw      t4, 4(t0)
    lw      t5, 8(t0)
    lw      t6, 12(t0)
    addiu   t0, t0, 16
    sw      t3, 0(t2)
    sw      t4, 4(t2)
    sw      t5, 8(t2)
    sw      t6, 12(t2)
    sltu    t3, t0, t1
    bnez    t3, 1b
    addiu   t2, t2, 16

    la      t0, kernel_entry
    jalr    t0
    nop
    la      sp, boot_stack
    la      t0, boot
    jr      t0
    move    fp, sp

/* The start of the kernel in RAM, and the dispatchers of the three call tables. */
#include "registers.h"

    .set noreorder
    .set noat

/* Clears the kernel's variables. The ROM calls it once it has copied the kernel. */
    .section .kernel_start, "ax"
    .globl kernel_start
kernel_start:
    la      t0, kernel_variables
    la      t1, kernel_variables_end
1:  sw      zero, 0(t0)
    addiu   t0, t0, 4
    bne     t0, t1, 1b
    nop
    jr      ra
    nop

/* void start_shell(const char* text). Whoever watches the calls that leave the kernel may answer this one, which
   skips the picture. */
    .globl start_shell
start_shell:
    lui     t0, 0x8003
    jr      t0
    nop

/* The vectors at 0xA0, 0xB0 and 0xC0 lead here with the function number in t1. */
    .globl a0_dispatch
a0_dispatch:
    sll     t0, t1, 2
    lw      t0, 0x200(t0)
    nop
    jr      t0
    nop

    .macro dispatch_through table
    la      t0, \table
    sll     at, t1, 2
    addu    t0, t0, at
    lw      t0, 0(t0)
    nop
    jr      t0
    nop
    .endm

    .globl b0_dispatch
b0_dispatch:
    dispatch_through call_tables + 0x200

    .globl c0_dispatch
c0_dispatch:
    dispatch_through call_tables

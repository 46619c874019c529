/* The exception handler: saves the interrupted thread into its control block, lets the handlers of exceptions.c
   serve on a stack of their own, and reloads whichever thread is current then. Nothing here nests.

   Games patch this code while it runs, at fixed distances from its start:
     +0x00..0x37  they store their own version of the first 14 instructions
     +0x70..0x7F  they read, and clear, the place of an early memory card handler
     +0x80..0x8F  they store a call of their own (light guns)
   Both places are filled in at boot instead of copied, so whoever compares the kernel in RAM with the image
   finds them open. */
#include "registers.h"

    .set noreorder
    .set noat

/* Offsets from the saved r0, which k0 holds while the handler saves and loads. */
#define SAVED(register) (4 * (register))
#define SAVED_EPC 0x80
#define SAVED_HI 0x84
#define SAVED_LO 0x88
#define SAVED_SR 0x8C
#define SAVED_CAUSE 0x90

#define PROCESS 0x108 /* address of the word that holds the current thread's block */

    .macro load_thread
    lw      k0, PROCESS(zero)
    nop
    lw      k0, 0(k0)
    nop
    addiu   k0, k0, 8
    .endm

    .section .exception_entry, "ax"
    .globl exception_entry
exception_entry:
    .fill   14, 4, 0x0000000D       /* exception_prologue goes here */
    mfc0    v1, $14
    andi    v0, v0, 0x7C            /* exception code; 0 is an interrupt */
    bnez    v0, 1f
    lui     ra, 0xFE00
    lw      v0, 0(v1)
    lui     at, 0x4A00
    and     v0, v0, ra
    bne     v0, at, 1f              /* a geometry command at EPC has already run: */
    nop
    addiu   v1, v1, 4               /* don't run it twice */
1:  sw      v1, SAVED_EPC(k0)
    nop
    nop
    nop
    .globl exception_hooks
exception_hooks:
    .fill   8, 4, 0x0000000D        /* cleared at boot */
    load_thread                     /* the hooks may have used k0 */
    sw      a0, SAVED(4)(k0)
    sw      a1, SAVED(5)(k0)
    sw      a2, SAVED(6)(k0)
    sw      a3, SAVED(7)(k0)
    sw      t0, SAVED(8)(k0)
    sw      t1, SAVED(9)(k0)
    sw      t2, SAVED(10)(k0)
    sw      t3, SAVED(11)(k0)
    sw      t4, SAVED(12)(k0)
    sw      t5, SAVED(13)(k0)
    sw      t6, SAVED(14)(k0)
    sw      t7, SAVED(15)(k0)
    sw      s0, SAVED(16)(k0)
    sw      s1, SAVED(17)(k0)
    sw      s2, SAVED(18)(k0)
    sw      s3, SAVED(19)(k0)
    sw      s4, SAVED(20)(k0)
    sw      s5, SAVED(21)(k0)
    sw      s6, SAVED(22)(k0)
    sw      s7, SAVED(23)(k0)
    sw      t8, SAVED(24)(k0)
    sw      t9, SAVED(25)(k0)
    sw      k1, SAVED(27)(k0)
    sw      gp, SAVED(28)(k0)
    sw      sp, SAVED(29)(k0)
    sw      fp, SAVED(30)(k0)
    mfhi    t0
    mflo    t1
    mfc0    t2, $12
    mfc0    t3, $13
    sw      t0, SAVED_HI(k0)
    sw      t1, SAVED_LO(k0)
    sw      t2, SAVED_SR(k0)
    sw      t3, SAVED_CAUSE(k0)
    la      sp, exception_stack_top - 0x18
    jal     serve_exception
    nop
    la      a0, exception_exit      /* nobody left early: on through HookEntryInt's buffer */
    lw      a0, 0(a0)
    j       resume_context
    li      a1, 1

/* The first instructions of the handler as they run, unless a game stored its own: k0 = the saved r0,
   v0 = CAUSE; at, v0, v1 and ra saved. */
    .section .text.exception_prologue, "ax"
    .globl exception_prologue
exception_prologue:
    load_thread
    sw      at, SAVED(1)(k0)
    sw      v0, SAVED(2)(k0)
    sw      v1, SAVED(3)(k0)
    sw      ra, SAVED(31)(k0)
    mfc0    v0, $13
    nop
    nop
    nop
    nop

/* void resume_context(struct jump_buffer* buffer, int result): goes on where the buffer says. */
    .section .text.resume_context, "ax"
    .globl resume_context
resume_context:
    lw      ra, 0x00(a0)
    lw      sp, 0x04(a0)
    lw      fp, 0x08(a0)
    lw      s0, 0x0C(a0)
    lw      s1, 0x10(a0)
    lw      s2, 0x14(a0)
    lw      s3, 0x18(a0)
    lw      s4, 0x1C(a0)
    lw      s5, 0x20(a0)
    lw      s6, 0x24(a0)
    lw      s7, 0x28(a0)
    lw      gp, 0x2C(a0)
    jr      ra
    move    v0, a1

/* Reloads everything but k0 from the current thread's block. */
    .section .text.ReturnFromException, "ax"
    .globl ReturnFromException
    .globl return_from_exception
ReturnFromException:
return_from_exception:
    load_thread
    lw      v0, SAVED_SR(k0)
    lw      t0, SAVED_HI(k0)
    lw      t1, SAVED_LO(k0)
    mtc0    v0, $12                 /* interrupts stay off until the rfe */
    mthi    t0
    mtlo    t1
    lw      at, SAVED(1)(k0)
    lw      v0, SAVED(2)(k0)
    lw      v1, SAVED(3)(k0)
    lw      a0, SAVED(4)(k0)
    lw      a1, SAVED(5)(k0)
    lw      a2, SAVED(6)(k0)
    lw      a3, SAVED(7)(k0)
    lw      t0, SAVED(8)(k0)
    lw      t1, SAVED(9)(k0)
    lw      t2, SAVED(10)(k0)
    lw      t3, SAVED(11)(k0)
    lw      t4, SAVED(12)(k0)
    lw      t5, SAVED(13)(k0)
    lw      t6, SAVED(14)(k0)
    lw      t7, SAVED(15)(k0)
    lw      s0, SAVED(16)(k0)
    lw      s1, SAVED(17)(k0)
    lw      s2, SAVED(18)(k0)
    lw      s3, SAVED(19)(k0)
    lw      s4, SAVED(20)(k0)
    lw      s5, SAVED(21)(k0)
    lw      s6, SAVED(22)(k0)
    lw      s7, SAVED(23)(k0)
    lw      t8, SAVED(24)(k0)
    lw      t9, SAVED(25)(k0)
    lw      k1, SAVED(27)(k0)
    lw      gp, SAVED(28)(k0)
    lw      sp, SAVED(29)(k0)
    lw      fp, SAVED(30)(k0)
    lw      ra, SAVED(31)(k0)
    lw      k0, SAVED_EPC(k0)
    nop
    jr      k0
    rfe

/* void switch_thread(struct thread* thread): returns when a later call names the calling thread again. */
    .section .text.switch_thread, "ax"
    .globl switch_thread
switch_thread:
    move    a1, a0
    li      a0, 3
    syscall
    jr      ra
    nop

    .section .bss.exception_stack, "aw", @nobits
    .align  3
    .space  0x1000
    .globl exception_stack_top
exception_stack_top:

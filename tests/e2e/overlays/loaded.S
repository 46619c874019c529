# Code that runs wherever it is loaded: it holds no address of its own.
    .set noreorder
    .globl wait_for_change, step_twice, call_on, call_next

# int wait_for_change(int* word): only an interrupt ends it.
wait_for_change:
    lw    $v0, 0($a0)
1:  lw    $v1, 0($a0)
    nop
    beq   $v1, $v0, 1b
    nop
    jr    $ra
    subu  $v0, $v1, $v0

# void step_twice(int* word): adds 1, goes on behind a system call that holds interrupts off, and adds 1 again.
step_twice:
    lw    $t0, 0($a0)
    move  $t7, $a0
    addiu $t0, $t0, 1
    sw    $t0, 0($a0)
    li    $a0, 1
    syscall
    lw    $t0, 0($t7)
    li    $a0, 2
    addiu $t0, $t0, 1
    sw    $t0, 0($t7)
    syscall
    jr    $ra
    nop

# void call_on(int times, u32 next): calls so often from within the call before; only the last one returns.
call_on:
    move  $t0, $ra
1:  jalr  $a1
    addiu $a0, $a0, -1
    jr    $t0
    nop
call_next:
    bgtz  $a0, 1b
    nop
    jr    $ra
    nop

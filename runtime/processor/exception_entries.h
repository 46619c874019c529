// What recompiled and interpreted code calls where the R3000 would raise an exception: system calls with the
// change of thread, the stops for BREAK, overflow and address errors, and jumps that lead nowhere.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// resume_pc holds the SYSCALL's address. 0: go on behind it. 1: leave the function, go on at resume_pc.
int psx_syscall(CpuContext* ctx, u32 code);
void psx_break_exception(CpuContext* ctx, u32 code, u32 pc) __attribute__((noreturn));
void psx_overflow_exception(CpuContext* ctx) __attribute__((noreturn));
void psx_address_error(CpuContext* ctx, u32 address, u32 pc) __attribute__((noreturn));

// The end of the road for a jump whose target no module holds; `key` is the address the caller looked up.
void fail_fast_unknown_dispatch(CpuContext* ctx, u32 target, u32 key);

// Leaves the text in psx_crash.txt, then psx_fatal_halt.
void crash_note_and_halt(const char* text) __attribute__((noreturn));
void crash_halt(const char* format, ...)
    __attribute__((noreturn, format(printf, 1, 2))); // cut at 255 characters

C_LINKAGE_END

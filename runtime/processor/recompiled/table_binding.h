// What generated code calls when it is built on the player's machine: nothing there can be linked by name, so
// everything goes through the two tables that the program hands over.
#pragma once

#include "base/compiler_hints.h"
#include "board/bios.h"
#include "board/guest_memory.h"
#include "processor/pipeline_timing.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/generated_module.h"

// Of the whole module; its main file defines them.
extern const RuntimeAbiTable* runtime_table __attribute__((visibility("hidden")));
extern const BiosModuleHostTable* host_table __attribute__((visibility("hidden")));

// Cycles that the clock doesn't know yet. None are left when the running function calls out or ends.
extern u32 own_cycles __attribute__((visibility("hidden")));

SUPPORT_ROUTINE void charge_instruction(u32 n) { own_cycles += n; }

SUPPORT_ROUTINE void flush_cycles(void) {
    const u32 n = own_cycles;
    own_cycles = 0;
    if (n) runtime_table->psx_native_add_cycles(n);
}

#include "processor/recompiled/load_overlap.h"

SUPPORT_ROUTINE void enter_function(u32 key) { (void)key; }
SUPPORT_ROUTINE void exit_function(void) { flush_cycles(); }

SUPPORT_ROUTINE void begin_dispatch(void) {}
SUPPORT_ROUTINE void interrupts_changed(void) {} // each poll asks the program
SUPPORT_ROUTINE void note_moved_value(const CpuContext* ctx) { (void)ctx; }
SUPPORT_ROUTINE void poll(CpuContext* ctx) { runtime_table->psx_native_irq_poll(ctx); }

SUPPORT_ROUTINE void poll_at(CpuContext* ctx, u32 target) {
    flush_cycles();
    runtime_table->psx_native_irq_poll_at(ctx, target);
}

// Devices look at the clock, memory doesn't.
SUPPORT_ROUTINE void flush_before_access(u32 address) {
    if ((address & 0x1FFFFFFF) >= RAM_BYTES_MAX) flush_cycles();
}

SUPPORT_ROUTINE void begin_store(u32 pc, u32 address) {
    *runtime_table->store_pc = pc;
    flush_before_access(address);
}

SUPPORT_ROUTINE u32 load_word_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    flush_before_access(address);
    return runtime_table->psx_read32_delayed(ctx, address, rt, mask);
}

#include "processor/recompiled/unaligned_words.h"

SUPPORT_ROUTINE u16 load_half_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    flush_before_access(address);
    return (u16)runtime_table->psx_read16_delayed(ctx, address, rt, mask);
}

SUPPORT_ROUTINE u32 psx_read8_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    flush_before_access(address);
    return runtime_table->psx_read8_delayed(ctx, address, rt, mask);
}

SUPPORT_ROUTINE void hilo_busy(CpuContext* ctx, u32 cycles) {
    flush_cycles();
    runtime_table->psx_hilo_busy(ctx, cycles);
}

#define psx_icache_fetch(ctx, pc) runtime_table->psx_icache_fetch_abi(ctx, pc)
#define psx_hilo_stall(ctx) (flush_cycles(), runtime_table->psx_hilo_stall(ctx))
#define psx_gte_stall(ctx) (flush_cycles(), runtime_table->psx_gte_stall(ctx))
#define psx_gte_stall_move(ctx, rt) (flush_cycles(), runtime_table->psx_gte_stall_move(ctx, rt))
#define psx_gte_command(ctx, command) (flush_cycles(), runtime_table->psx_gte_command(ctx, command))
#define psx_gte_read_data(ctx, reg) runtime_table->psx_gte_read_data(ctx, reg)
#define psx_gte_read_control(ctx, reg) runtime_table->psx_gte_read_control(ctx, reg)
#define psx_gte_write_data(ctx, reg, value) runtime_table->psx_gte_write_data(ctx, reg, value)
#define psx_gte_write_control(ctx, reg, value) runtime_table->psx_gte_write_control(ctx, reg, value)
#define psx_read32_mmio_timed(ctx, address)                                                                  \
    (flush_cycles(), runtime_table->psx_read32_mmio_timed(ctx, address))
#define pgxp_store_gte_xy(address, reg) runtime_table->pgxp_store_gte_xy(address, reg)
#define psx_note_rfe() runtime_table->psx_note_rfe()
#define psx_syscall(ctx, code) runtime_table->psx_syscall(ctx, code)
#define psx_exception_restart() runtime_table->psx_exception_restart()
#define fail_fast_unknown_dispatch(ctx, target, key)                                                         \
    runtime_table->fail_fast_unknown_dispatch(ctx, target, key)
#define resume_latch (*runtime_table->resume_latch)
#define resume_latch_sets (*runtime_table->resume_latch_sets)
#define resume_latch_clears (*runtime_table->resume_latch_clears)

#define psx_overflow_exception(ctx) host_table->overflow_exception(ctx)
#define psx_break_exception(ctx, code, pc) host_table->break_exception(ctx, code, pc)
#define psx_address_error(ctx, address, pc) host_table->address_error(ctx, address, pc)
#define psx_rfe_unwind(ctx) host_table->rfe_unwind(ctx)
#define psx_dispatch(ctx, target, stop) host_table->dispatch(ctx, target, stop)
#define psx_ram_code_dirty(address) host_table->ram_code_dirty(address)
#define psx_ram_code_clean(address) host_table->ram_code_clean(address)
#define psx_kernel_function_blessed(entry) host_table->kernel_function_blessed(entry)
#define game_code_range_contains(address) host_table->game_code_range_contains(address)
#define game_entry_reached() host_table->game_entry_reached()
#define psx_function_entry_hook(ctx, pc) host_table->function_entry_hook(ctx, pc)
#define segment_miss_record(from, to, ra, sp, frame, kind)                                                   \
    host_table->segment_miss_record(from, to, ra, sp, frame, kind)
#define bios_call_hook_fn (*host_table->bios_call_hook_fn)
#define dispatch_depth (*host_table->dispatch_depth)
#define dispatch_count (*host_table->dispatch_count)
#define dispatch_key (*host_table->dispatch_key)
#define redispatch_count (*host_table->redispatch_count)
#define guest_ram_mask (*host_table->guest_ram_mask)
#define frame_number (*host_table->frame_number)

// The tables know no replacements of BIOS functions by mods.
#define mod_replacement_hooks_active 0
#define mod_dispatch_function_replacement(ctx, target) 0

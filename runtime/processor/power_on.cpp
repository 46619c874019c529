#include "processor/power_on.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "bus/quiet_stack.h"
#include "geometry/gte.h"
#include "processor/dispatch.h"
#include "processor/interpreter.h"
#include "processor/recompiled/code_guards.h"
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

void guest_memory_reset() {
    ram_size_apply();
    memset(guest_ram, 0, sizeof guest_ram);
    memset(scratchpad, 0, sizeof scratchpad);
    memset(memory_control, 0, sizeof memory_control);
    ram_size_register = 0;
    cache_control = 0;
    i_stat = 0;
    i_mask = 0;
    sync_cause_ip2();
    memset(guarded_blocks, 1, sizeof guarded_blocks);
    forget_quiet_stack();
    memset(executed_page_bitmap, 0, sizeof executed_page_bitmap);
    memset(executed_word_bitmap, 0, sizeof executed_word_bitmap);
    memset(dispatch_entry_bitmap, 0, sizeof dispatch_entry_bitmap);
    memset(dispatch_entry_segment_bitmaps, 0, sizeof dispatch_entry_segment_bitmaps);
    reset_code_guards();
}

void load_bios_file(const char* path) {
    guest_memory_reset();
    FILE* file = fopen(path, "rb");
    if (!file) {
        fprintf(stderr, "FATAL: cannot open BIOS file: %s\n", path);
        exit(1);
    }
    const size_t bytes = fread(bios_rom, 1, BIOS_ROM_BYTES, file);
    fclose(file);
    if (bytes < BIOS_ROM_BYTES) {
        fprintf(stderr, "FATAL: BIOS file %s is %zu bytes (expected %d)\n", path, bytes, BIOS_ROM_BYTES);
        exit(1);
    }
    bios_checksum = bios_checksum_of(bios_rom);
}

void cpu_context_init(CpuContext* ctx) {
    memset(ctx, 0, sizeof *ctx);
    ctx->resume_pc = 0xBFC00000;
    ctx->cop0[COP0_SR] = SR_BEV;
    ctx->pending_load_reg = NO_LOAD_REG;
    ctx->read32 = psx_read32;
    ctx->write32 = psx_write32;
    ctx->read16 = psx_read16;
    ctx->write16 = psx_write16;
    ctx->read8 = psx_read8;
    ctx->write8 = psx_write8;
    sr_word_ptr_set(&ctx->cop0[COP0_SR]);
    set_cause_word_ptr(&ctx->cop0[COP0_CAUSE]);
    gte_sync_derived_regs(ctx);
    icache_reset();
    current_ctx = ctx;
}

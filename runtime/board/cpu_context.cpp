// The processor's state at power-on.
#include "board/cpu_context.h"
#include "board/interrupts.h"
#include "bus/memory_bus.h"
#include "processor/pipeline_timing.h"
#include <string.h>

CpuContext* current_ctx;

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
    icache_reset();
    current_ctx = ctx;
}

void cpu_context_idle_loads(CpuContext* ctx) {
    memset(ctx->load_countdown, 0, sizeof ctx->load_countdown);
    ctx->load_overlap_reg = 0;
    ctx->last_load_reg = NO_LOAD_REG;
    ctx->pending_load_reg = NO_LOAD_REG;
    ctx->load_latency = 0;
}

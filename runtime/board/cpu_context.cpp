#include "board/cpu_context.h"
#include <string.h>

CpuContext* current_ctx;

void cpu_context_idle_loads(CpuContext* ctx) {
    memset(ctx->load_countdown, 0, sizeof ctx->load_countdown);
    ctx->load_overlap_reg = 0;
    ctx->last_load_reg = NO_LOAD_REG;
    ctx->pending_load_reg = NO_LOAD_REG;
    ctx->load_latency = 0;
}

// What compiled modules outside the program call most: guest calls, interrupt checks and cycles. The checks
// carry the switches that thin them out.
#include "processor/recompiled/abi_table.h"

#include "board/bios.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/shadow_tape.h"
#include "processor/diagnostics_counters.h"
#include "processor/dispatch.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/native_overlays.h"
#include "processor/recompiled/overlay_diff.h"

enum { SR_INTERRUPTS = SR_IEC | SR_IM2, CDROM_ONLY = 1 << IRQ_CDROM };

void psx_native_add_cycles(u32 cycles) { psx_charge_cycles(cycles); }

void psx_native_call(CpuContext* ctx, u32 target, u32 return_address) {
    xprobe_record_crossing(ctx, target, return_address, 0);
    const RunningCode outer = host_nesting.running;
    exec_context_tag = 3;
    psx_bios_call_until(ctx, target, return_address);
    host_nesting.running = outer;
    xprobe_record_crossing(ctx, target, return_address, 1);
}

static bool check_thinned_out() {
    NativeLayer& layer = native_layer;
    const bool rate = layer.irq_rate_limit && (!layer.irq_every || ++layer.irq_calls % layer.irq_every != 0);
    if (layer.shadow_run || rate || (layer.irq_no_cdrom && (i_stat & i_mask) == CDROM_ONLY)) return true;
    if (!layer.irq_budget) return false;
    const i64 now = psx_current_cycle();
    if (layer.irq_last_check >= 0 && now - layer.irq_last_check < layer.irq_budget) return true;
    layer.irq_last_check = now;
    return false;
}

// A function that the interpreter called takes no interrupts, unless it turns out to wait for one.
static bool deferred() {
    constexpr u64 LONGEST_DEFERRAL = 33868; // cycles, a millisecond
    return host_nesting.irq_defer_depth &&
           psx_current_cycle() - host_nesting.irq_deferred_since < LONGEST_DEFERRAL;
}

static bool check_passes(CpuContext* ctx) {
    NativeLayer& layer = native_layer;
    if (deferred()) return layer.irq_deferred++, false;
    if (check_thinned_out()) return layer.irq_rate_suppressed++, layer.irq_suppressed++, false;
    if (!(i_stat & i_mask)) return layer.irq_none_pending++, false;
    if ((ctx->cop0[COP0_SR] & SR_INTERRUPTS) != SR_INTERRUPTS) return layer.irq_masked++, false;
    if (!irq_deliverable(ctx)) return layer.irq_refused++, false;
    layer.irq_delivered++;
    return true;
}

// The drive's interrupt, put aside for one check; whoever abandons running code shows it again.
static u32 hidden_interrupts;
void native_show_hidden_interrupts() {
    if (!hidden_interrupts) return;
    i_stat |= hidden_interrupts;
    hidden_interrupts = 0;
    sync_cause_ip2();
}

// A poll without an interrupt still counts, and now and then serves those who wait for a quiet moment.
static void quiet_check(CpuContext* ctx) {
    if (deferred() || native_layer.shadow_run)
        fast_m++;
    else
        psx_checkpoint(ctx);
}

void psx_native_irq_poll(CpuContext* ctx) {
    if (shadow_replay_active) return overlay_diff_poll();
    if (!check_passes(ctx)) {
        if (!(i_stat & i_mask)) quiet_check(ctx);
        return;
    }
    if (!native_layer.irq_defer_cdrom || !(i_stat & CDROM_ONLY)) {
        psx_checkpoint(ctx);
        return;
    }
    hidden_interrupts = CDROM_ONLY;
    i_stat &= ~CDROM_ONLY;
    psx_checkpoint(ctx);
    native_show_hidden_interrupts();
}

void psx_native_irq_poll_at(CpuContext* ctx, u32 pc) {
    const u32 hint = checkpoint_target_pc;
    // Neither a return is a loop, nor an interrupt within a function, whatever the idle detection may see.
    const bool no_loop = pc == ctx->gpr[31] || (i_stat & i_mask && native_overlay_runs_at(pc));
    checkpoint_target_pc = pc;
    native_irq_poll_nesting += no_loop;
    psx_native_irq_poll(ctx);
    native_irq_poll_nesting -= no_loop;
    checkpoint_target_pc = hint;
}

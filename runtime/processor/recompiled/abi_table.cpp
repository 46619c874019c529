// Fills the table that compiled modules receive, and holds the switches of the native overlay layer.
#include "processor/recompiled/abi_table.h"

#include "base/environment.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "geometry/gte.h"
#include "geometry/precision_geometry.h"
#include "processor/exception_entries.h"
#include "processor/hooks.h"
#include "processor/interrupt_poll.h"
#include "processor/load_delay.h"
#include "processor/pipeline_timing.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/native_overlays.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/site_values.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <span>

static const void* const pgxp_cpu_operations[] = {(void*)pgxp_cpu_load, (void*)pgxp_cpu_store,
                                                  (void*)pgxp_cpu_alu, (void*)pgxp_cpu_hilo,
                                                  (void*)pgxp_cop2_transfer};

const RuntimeAbiTable* psx_runtime_abi_table() {
    static const RuntimeAbiTable table = {
        .psx_native_call = psx_native_call,
        .psx_native_irq_poll = psx_native_irq_poll,
        .psx_native_irq_poll_at = psx_native_irq_poll_at,
        .psx_native_add_cycles = psx_native_add_cycles,
        .psx_gte_command = psx_gte_command,
        .psx_syscall = psx_syscall,
        .fail_fast_unknown_dispatch = fail_fast_unknown_dispatch,
        .unused_7 = nullptr,
        .psx_exception_restart = psx_exception_restart,
        .resume_latch = &resume_latch,
        .resume_latch_sets = &resume_latch_sets,
        .resume_latch_clears = &resume_latch_clears,
        .psx_ws_rescale_x = psx_ws_rescale_x,
        .psx_ws_negsub_margin = psx_ws_negsub_margin,
        .psx_ws_sprite_tag = psx_ws_sprite_tag,
        .psx_ws_anchor_shift = psx_ws_anchor_shift,
        .psx_native_bailout = psx_native_bailout,
        .psx_read32_delayed = psx_read32_delayed,
        .psx_read16_delayed = psx_read16_delayed,
        .psx_read8_delayed = psx_read8_delayed,
        .psx_read32_mmio_timed = psx_read32_mmio_timed,
        .psx_icache_fetch_abi = psx_icache_fetch_abi,
        .psx_hilo_busy = psx_hilo_busy,
        .psx_hilo_stall = psx_hilo_stall,
        .mult_latency_signed = mult_latency_signed,
        .mult_latency_unsigned = mult_latency_unsigned,
        .psx_gte_stall = psx_gte_stall,
        .psx_gte_stall_move = psx_gte_stall_move,
        .psx_precise_slice = psx_precise_slice,
        .psx_gte_read_data = psx_gte_read_data,
        .psx_gte_read_control = psx_gte_read_control,
        .psx_gte_write_data = psx_gte_write_data,
        .psx_gte_write_control = psx_gte_write_control,
        .psx_note_rfe = psx_note_rfe,
        .psx_ws_scale_x = psx_ws_scale_x,
        .pgxp_store_gte_xy = pgxp_store_gte_xy,
        .psx_ws_depth_bound = psx_ws_depth_bound,
        .psx_ws_plane_nx_scale = psx_ws_plane_nx_scale,
        .psx_ws_xclip_load = psx_ws_xclip_load,
        .psx_ws_select_condition = psx_ws_select_condition,
        .psx_ws_aspect_cone = psx_ws_aspect_cone,
        .psx_ws_widen_angle = psx_ws_widen_angle,
        .game_entry_pristine = game_entry_pristine,
        .pgxp_cpu_operations = pgxp_cpu_operations,
        .psx_ws_widen_signed = psx_ws_widen_signed,
        .mod_dispatch_function_hook = mod_dispatch_function_hook,
        .store_pc = &store_pc,
        .psx_ws_mask_condition = psx_ws_mask_condition,
        .psx_ws_branch_condition = psx_ws_branch_condition,
        .unused_49 = nullptr,
        .unused_50 = nullptr,
        .mod_dispatch_instruction_hook = mod_dispatch_instruction_hook,
    };
    return &table;
}

static constexpr NativeLayer initial_layer() {
    NativeLayer layer{};
    layer.execution = 1;
    layer.irq_last_check = -1;
    return layer;
}
NativeLayer native_layer = initial_layer();

void psx_native_bailout() {
    native_layer.bailed_out = 1;
    native_layer.bailouts++;
}

int native_exec_set(int on) {
    native_choices_changed();
    return native_layer.execution = on != 0;
}

int native_block_add(u32 address) {
    native_choices_changed();
    const u32 physical = address & 0x1FFFFFFF;
    u32& count = native_layer.blocked_count;
    if (!std::ranges::count(std::span(native_layer.blocked, count), physical)) {
        if (count == NATIVE_BLOCKS_MAX) return -1;
        native_layer.blocked[count++] = physical;
    }
    return count;
}

void native_block_clear() {
    native_layer.blocked_count = 0;
    native_layer.block_refusals = 0;
}

int native_block_list(u32* out, int capacity) {
    const int count = native_layer.blocked_count;
    std::copy_n(native_layer.blocked, std::clamp(capacity, 0, count), out);
    return count;
}

u64 native_block_refusals() { return native_layer.block_refusals; }

void native_watch_arm(u32 address) {
    native_layer.watch = {address & 0x1FFFFFFF, 0, WATCH_NOT_FOUND, -2, -1, -1, -1, 0};
    native_overlay_forget_hits();
}
void native_watch_read(NativeWatch* out) { *out = native_layer.watch; }

void native_freeze_set(int on) { native_layer.freeze = on != 0; }
int native_freeze_get() { return native_layer.freeze; }

const char* native_platform_name() { return "linux-x64"; }

int native_irq_ratelimit_set(int on, u32 every) {
    native_layer.irq_rate_limit = on != 0;
    native_layer.irq_every = every;
    native_layer.irq_calls = 0;
    native_layer.irq_rate_suppressed = 0;
    return on != 0;
}

int native_irq_ratelimit_get(u32* every, u64* suppressed) {
    *every = native_layer.irq_every;
    *suppressed = native_layer.irq_rate_suppressed;
    return native_layer.irq_rate_limit;
}

void native_irq_counters(u64 counters[6]) {
    const NativeLayer& n = native_layer;
    const u64 values[] = {n.irq_deferred, n.irq_suppressed, n.irq_none_pending,
                          n.irq_masked,   n.irq_refused,    n.irq_delivered};
    std::copy(std::begin(values), std::end(values), counters);
}
u32 native_irq_defer_depth() { return host_nesting.irq_defer_depth; }

void native_overlay_note(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(native_layer.last_note, sizeof native_layer.last_note, format, arguments);
    va_end(arguments);
}

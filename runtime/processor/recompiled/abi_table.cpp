// Fills the table that compiled modules receive, and reads the switches of the native overlay layer.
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
#include "widescreen/sites.h"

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
    layer.generation = 1;
    layer.irq_last_check = -1;
    return layer;
}
NativeLayer native_layer = initial_layer();

void psx_native_bailout() {
    native_layer.bailed_out = 1;
    native_layer.bailouts++;
}

int native_exec_set(int on) { return native_layer.execution = on != 0; }

int native_block_add(u32 address) {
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

void native_watch_arm(u32 address) {
    native_layer.watch_address = address & 0x1FFFFFFF;
    native_layer.watch_hits = 0;
    static const i32 cleared[6] = {0, -2, -1, -1, -1, 0};
    memcpy(native_layer.watch_values, cleared, sizeof cleared);
}

int native_shadow_request_escape() {
    if (!native_layer.shadow_run || !native_layer.shadow_record) return 0;
    native_layer.escape_request = 1;
    resume_latch = 1;
    return 1;
}

void native_generation_bump() {
    if (++native_layer.generation) return;
    overlay_validation_cache_clear();
    native_layer.generation = 1;
}

const char* native_platform_name() { return "linux-x64"; }

int native_irq_ratelimit_set(int on, u32 every) {
    native_layer.irq_rate_limit = on != 0;
    native_layer.irq_every = every;
    native_layer.irq_calls = 0;
    native_layer.irq_rate_suppressed = 0;
    return on != 0;
}

void native_overlay_note(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(native_layer.last_note, sizeof native_layer.last_note, format, arguments);
    va_end(arguments);
}

// Start-up. Each switch leaves a note for the diagnostics.

// Addresses in C notation, separated by blanks or commas.
static void seed_native_blocks() {
    const char* text = env_text("PSX_NATIVE_BLOCK");
    if (!text) return;
    static const char separators[] = " \t,";
    for (const char* token = text; *(token += strspn(token, separators)); token += strcspn(token, separators))
        if (const u32 address = strtoul(token, nullptr, 0)) native_block_add(address);
    const u32 count = native_layer.blocked_count;
    native_overlay_note("PSX_NATIVE_BLOCK seeded %d native-block entr%s from '%s'", count,
                        count == 1 ? "y" : "ies", text);
}

static void read_irq_spacing() {
    if (env_flag("PSX_OVERLAY_IRQ_SUPPRESS", 0)) {
        native_irq_ratelimit_set(1, 0);
        native_overlay_note("PSX_OVERLAY_IRQ_SUPPRESS set: native overlay IRQ checks suppressed from boot");
    } else if (env_text("PSX_OVERLAY_IRQ_RATELIMIT")) {
        native_irq_ratelimit_set(1, std::max(env_number("PSX_OVERLAY_IRQ_RATELIMIT", 1), 1u));
        native_overlay_note("PSX_OVERLAY_IRQ_RATELIMIT set: native overlay IRQ checks every %u call(s)",
                            native_layer.irq_every);
    }
    if (env_text("PSX_OVERLAY_IRQ_BUDGET")) {
        native_layer.irq_budget = env_number("PSX_OVERLAY_IRQ_BUDGET", 0);
        native_layer.irq_last_check = -1;
        native_overlay_note("PSX_OVERLAY_IRQ_BUDGET set: native overlay IRQ checks every %u guest cycle(s)",
                            native_layer.irq_budget);
    }
}

static void read_flag(const char* name, u8* setting, u8 value, const char* effect) {
    if (!env_flag(name, 0)) return;
    *setting = value;
    native_overlay_note("%s set: %s", name, effect);
}

void native_runtime_init(const char* cache_root, const char* game, u32 config_hash) {
    NativeLayer& layer = native_layer;
    layer.performance_diagnostics = env_flag("PSX_RUNTIME_PERF_DIAG", 0);
    overlay_cache_clear();
    snprintf(layer.cache_root, sizeof layer.cache_root, "%s", cache_root ? cache_root : "");
    snprintf(layer.game, sizeof layer.game, "%s", game ? game : "");
    layer.config_hash = config_hash;
    if (cache_root && game)
        snprintf(layer.datashard_folder, sizeof layer.datashard_folder, "%s/%s/datashards", cache_root, game);
    overlay_cache_rescan();
    overlay_cache_preload_resident();

    seed_native_blocks();
    read_flag("PSX_OVERLAY_NATIVE_OFF", &layer.execution, 0, "native overlay exec OFF from boot");
    read_irq_spacing();
    read_flag("PSX_OVERLAY_IRQ_NO_CDROM", &layer.irq_no_cdrom, 1,
              "native overlay CDROM-only IRQ checks suppressed");
    read_flag("PSX_OVERLAY_IRQ_DEFER_CDROM", &layer.irq_defer_cdrom, 1,
              "native overlay CDROM IRQ delivery deferred");
    read_flag("PSX_OVERLAY_IRQ_POST_PUMP", &layer.irq_post_pump, 1,
              "native overlay dispatch-return IRQ pump enabled");
    if (layer.irq_post_pump) layer.irq_last_check = -1;
    read_flag("PSX_OVERLAY_DIFF", &layer.shadow_diff, 1, "native/interp shadow diff ON from boot");
    if (env_text("PSX_OVERLAY_DIFF_ADDR")) {
        layer.shadow_diff_address = env_number("PSX_OVERLAY_DIFF_ADDR", 0);
        native_overlay_note("PSX_OVERLAY_DIFF_ADDR set: shadow diff restricted to 0x%08X",
                            layer.shadow_diff_address);
    }
    layer.active = 1;
}

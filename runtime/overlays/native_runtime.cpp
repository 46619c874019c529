#include "overlays/native_runtime.h"

#include "base/environment.h"
#include "overlays/library_cache.h"
#include "processor/recompiled/abi_table.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Each switch leaves a note for the diagnostics.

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
    overlay_cache_reset();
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

#include "base/diagnostics.h"

#include "base/host_services.h"
#include "bios/bios_call_hook.h"
#include "bios/bios_module_build.h"

void bios_diagnostics(Diagnostics& out) {
    const BiosImageInfo& image = psx_bios_image.info;
    out.add("image", image.name, "crc", Hex{image.crc32}, "calls", bios_tier_name(), "boot_skip",
            bios_boot_skip_enabled(), "boot_skip_pending", bios_boot_skip_pending(), "can_build_modules",
            bios_toolchain_ready(executable_folder), "has_player_images", bios_backend_any_user_image());
    out.ring("vector_calls", bios_call_log_count(), 16384, [&](u64 sequence) {
        const BiosCallRecord* const held = bios_call_log_record(sequence);
        if (!held) return; // the game goes on
        const BiosCallRecord r = *held;
        out.add("first_cycle", r.first_cycle, "last_cycle", r.last_cycle, "vector", Hex{r.vector}, "function",
                Hex{r.function}, "arguments", std::to_array({r.a0, r.a1, r.a2, r.a3}), "ra", Hex{r.ra},
                "result", Hex{r.result}, "repeats", r.repeats, "thread", Hex{r.thread}, "kind", r.kind,
                "in_exception", r.in_exception);
    });
}

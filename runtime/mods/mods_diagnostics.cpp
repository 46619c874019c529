#include "base/diagnostics.h"

#include "mods/features.h"
#include "mods/mods.h"
#include "mods/translations/translations.h"

void mods_diagnostics(Diagnostics& out) {
    out.add("frames", mod_frame_count, "derived_disc", mod_derived_disc().filename().string(), "margin",
            mod_widescreen_margin());
    u64 overflow;
    ModCounter counters[MOD_COUNTERS];
    const i32 count = mod_counters_read(counters, MOD_COUNTERS, &overflow);
    out.list("counters", [&] {
        for (i32 i = 0; i < count; i++)
            out.object(nullptr, [&] {
                out.add("name", counters[i].name, "value", counters[i].value, "frame", counters[i].frame);
            });
    });
    out.add("counters_without_place", overflow);
    out.json("texts", [](char* buffer, int size) { return xlate_command("stats", buffer, size); });
}

#include "reports/diagnostics_file.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "base/replace_file.h"
#include "reports/freeze_dump.h"
#include "reports/memory_samples.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <ctime>

static std::span<const DiagnosedPart> parts;
static volatile sig_atomic_t asked;
static std::atomic<bool> written;

bool diagnostics_wanted() {
    static const bool wanted = env_flag("PSX_DIAGNOSTICS", 0);
    return wanted;
}

void diagnostics_arm(std::span<const DiagnosedPart> all) { parts = all; }
void diagnostics_ask() { asked = 1; }

void write_diagnostics(const char* reason, bool at_rest) {
    if ((!asked && !diagnostics_wanted()) || written.exchange(true)) return;
    if (asked) write_freeze_dump(reason);
    Diagnostics out;
    out.at_rest = at_rest;
    out.object(nullptr, [&] {
        out.add("program", PROGRAM_VERSION, "reason", reason, "time", (i64)time(nullptr), "frame",
                frame_number);
        for (const DiagnosedPart& part : parts) out.object(part.name, [&] { part.write(out); });
    });
    const std::string error = replace_file("psx_diagnostics.json", out.text + '\n', false);
    if (!error.empty()) fprintf(stderr, "vantrel: psx_diagnostics.json: %s\n", error.c_str());
}

void reports_diagnostics(Diagnostics& out) { out.json("memory", mem_samples_json); }

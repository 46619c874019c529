/*
 * Writes one JSON object about the whole run to psx_diagnostics.json, with a nested object for
 * each armed part. A run gets the file when the environment flag is set or diagnostics_ask() was
 * called, and the first call that gets through write_diagnostics() decides its reason.
 * diagnostics_arm() keeps only a view of the list, so the caller's array has to stay alive until
 * the end.
 */
#include "reports/diagnostics_file.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "base/replace_file.h"
#include "reports/freeze_dump.h"
#include "reports/memory_samples.h"

#include <csignal>
#include <cstdio>
#include <ctime>
#include <mutex>

static std::span<const DiagnosedPart> parts;
static volatile sig_atomic_t asked;

bool diagnostics_wanted() {
    static const bool wanted = env_flag("PSX_DIAGNOSTICS", 0);
    return wanted;
}

void diagnostics_arm(std::span<const DiagnosedPart> all) { parts = all; }
void diagnostics_ask() { asked = 1; }

static void write(const char* reason, bool at_rest) {
    // A run that was asked to end leaves a dump even without a crash; write_freeze_dump() returns
    // at once when one was begun before.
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

// The thread that watches over the exit may come here, too, and waits for the first one; a crash in the
// middle must not wait for itself.
void write_diagnostics(const char* reason, bool at_rest) {
    static std::mutex writing;
    static bool written;
    static thread_local bool inside;
    if (inside || (!asked && !diagnostics_wanted())) return;
    const std::lock_guard lock(writing);
    inside = true;
    if (!written) write(reason, at_rest);
    written = true;
    inside = false;
}

void reports_diagnostics(Diagnostics& out) { out.json("memory", mem_samples_json); }

// PSX_DIAGNOSTICS=1: however the run ends, it leaves psx_diagnostics.json in its working folder, with what
// every part of the console knows. SIGUSR1 ends a run so, too, and leaves a freeze dump beside the file.
#pragma once

#include "base/diagnostics.h"

#include <span>

struct DiagnosedPart {
    const char* name;
    DiagnosticsPart* write;
};

bool diagnostics_wanted();
void diagnostics_arm(std::span<const DiagnosedPart> parts); // kept by the caller
void diagnostics_ask();                                     // for signal handlers
// Once a run, when somebody wants it. `at_rest`: see Diagnostics.
void write_diagnostics(const char* reason, bool at_rest = false);

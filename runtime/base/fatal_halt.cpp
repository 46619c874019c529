// The report may come upon the next fault itself; that one only ends the process.
#include "base/fatal_halt.h"
#include <stdlib.h>

const char* fatal_reason;
void (*fatal_report)(const char* reason);

static u8 fatal_stopped;

void psx_fatal_halt(const char* reason) {
    if (!fatal_stopped) {
        fatal_stopped = 1;
        fatal_reason = reason ? reason : "(fatal)";
        if (fatal_report) fatal_report(fatal_reason);
    }
    exit(1);
}

// The end of a run that can't go on. Whoever keeps reports is asked for one first.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

extern const char* fatal_reason;                 // null while the run is healthy
extern void (*fatal_report)(const char* reason); // set by the reports; null = the run leaves none

void psx_fatal_halt(const char* reason) __attribute__((noreturn)); // exit status 1

C_LINKAGE_END

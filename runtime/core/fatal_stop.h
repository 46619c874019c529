// The end of a run that cannot go on: exit report, one freeze dump, status 1. Signals lead here too.
#pragma once

#include "core/types.h"

C_LINKAGE_BEGIN

void psx_fatal_halt(const char* message) __attribute__((noreturn));

C_LINKAGE_END

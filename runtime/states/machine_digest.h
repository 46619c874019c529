// A checksum for each part of the console, to find out whether two machines are in the same state and, if
// not, which part differs.
#pragma once

#include "board/cpu_context.h"

enum DigestPart {
    DIGEST_CPU,
    DIGEST_CLOCK,
    DIGEST_TIMERS,
    DIGEST_RAM,
    DIGEST_CODE_PAGES,
    DIGEST_CORE, // the five above
    DIGEST_PICTURE,
    DIGEST_SOUND_AND_MOVIE,
    DIGEST_DRIVE,
    DIGEST_SCRATCHPAD,
    DIGEST_DMA,
    DIGEST_PORT_REGISTERS,
    DIGEST_PADS,
    DIGEST_CARDS,
    DIGEST_TRANSFER,
    DIGEST_PORT_REST,
    DIGEST_PARTS
};

struct MachineDigest {
    u32 parts[DIGEST_PARTS];
};

enum { DIGEST_TEXT = 128 };

MachineDigest digest_machine(const CpuContext& cpu);
// How many parts differ, and their names; sums of others and what only the host counts are left out.
u32 digest_differences(const MachineDigest& a, const MachineDigest& b, char (&names)[DIGEST_TEXT]);

#include "board/forgiven.h"

#include <cstdio>
#include <cstdlib>

static const char* const names[FORGIVEN_KINDS] = {
    "unknown GP0 command",   "unknown GP1 command",    "DMA longer than the memory",
    "undefined GTE command", "undefined COP0 command", "call through a null pointer"};
static u32 counts[FORGIVEN_KINDS];

static void tell_counts() {
    for (u32 kind = 0; kind < FORGIVEN_KINDS; kind++)
        if (counts[kind] > 1)
            fprintf(stderr, "vantrel: ignored in all: %s, %u times\n", names[kind], counts[kind]);
}

void forgive(ForgivenKind kind, u32 word) {
    static bool told;
    if (!told) atexit(tell_counts);
    told = true;
    if (!counts[kind]++) fprintf(stderr, "vantrel: ignored: %s (0x%08X)\n", names[kind], word);
}

u32 forgiven_count(ForgivenKind kind) { return counts[kind]; }

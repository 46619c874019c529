// What a game asks of the console that doesn't exist there: the console does nothing, and so does this one. A
// call through a null pointer is among them, though there it ends where chance has it.
// The first of each kind is told on standard error, their number at the program's end.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum ForgivenKind {
    FORGIVEN_GP0,
    FORGIVEN_GP1,
    FORGIVEN_DMA,
    FORGIVEN_GTE,
    FORGIVEN_COP0,
    FORGIVEN_NULL_CALL,
    FORGIVEN_KINDS
};

void forgive(enum ForgivenKind kind, u32 word);
u32 forgiven_count(enum ForgivenKind kind);

C_LINKAGE_END

// Finds where the game's code places user-interface elements: it divides the screen's width by 80 and adds
// one of two margins. Widescreen play moves those elements to the screen's edges.
#pragma once

#include "base/types.h"

struct CodeWindow { // the code around one instruction
    u32 words[257];
    u32 count;
    u32 position; // of that instruction
};
CodeWindow code_window_around(u32 pc);

struct Anchor {
    u32 kind; // 0 none, 1 left, 2 right
    i16 distance;
};
Anchor find_anchor(const CodeWindow& window);

// Elements of the user interface that were moved for a wider picture: the last 512, for finding out what
// a game does.
#pragma once

#include "base/types.h"

struct WidescreenEvent {
    u32 frame = 0, pc = 0;
    i16 o = 0, fin = 0; // x before and after
    u32 base = 0, dl = 0;
    i32 kind = 0; // 1 to the left, 2 to the right
    i32 wc = 0, ext = 0, cam = 0, cnt = 0;
};
void widescreen_log_event(const WidescreenEvent& event); // but its frame, which is the running one

// As members of a JSON object without its braces; the length written.
int widescreen_dump_log_json(char* buffer, int size);

#include "states/rewind.h"

void rewind_configure(bool, i32, i32) {}
void rewind_init(u32, u32) {}
void rewind_shutdown() {}

#include "states/self_check.h"

void selfcheck_init(CpuContext*, u32, u32) {}
void selfcheck_frame(int) {}
int selfcheck_mash_input(u16*) { return 0; }
void selfcheck_at_present() {}

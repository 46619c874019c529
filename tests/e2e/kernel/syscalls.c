/* System calls that the kernel doesn't know: each is an exception of its own and comes back. */
#include "bios_calls.h"

#define EXCEPTION 0xF0000010u
#define SYSTEM_CALL 0x4000u

static volatile int unknown;
static void count_unknown(void) { unknown++; }

static u32 system_call(u32 number, u32 kept) {
    register u32 a0 __asm__("a0") = number;
    register u32 s0 __asm__("s0") = kept;
    __asm__ volatile("syscall" : "+r"(s0) : "r"(a0) : "memory");
    return s0;
}

int main(void) {
    EnterCriticalSection();
    EnableEvent(OpenEvent(EXCEPTION, SYSTEM_CALL, EVENT_CALL, count_unknown));
    ExitCriticalSection();
    int kept = 0;
    for (u32 i = 0; i < 300; i++) kept += system_call(i % 3 ? 4 + i : 0, i) == i;
    printf("%d calls came back, %d of them unknown\nend\n", kept, unknown);
    return 0;
}

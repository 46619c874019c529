// Work for the processor alone: long loops over memory, and many small calls. Built for the console, and for
// Linux on the same processor.
typedef unsigned int u32;
#define APART __attribute__((noinline))

static u32 table[4096];

APART u32 loops(u32 rounds) {
    u32 sum = 1;
    for (u32 i = 0; i < 4096; i++) table[i] = i * 2654435761u;
    while (rounds--)
        for (u32 i = 1; i < 4096; i++) {
            const u32 value = table[i];
            sum += value ^ sum >> 7;
            if (value & 64) sum ^= table[i - 1] << 3;
            table[i] = value + sum;
        }
    return sum;
}

APART static u32 mix(u32 a, u32 b) { return (a << 5 | a >> 27) ^ b; }

APART static u32 tree(u32 depth, u32 value) {
    if (depth == 0) return mix(value, depth);
    return mix(tree(depth - 1, value + 1), tree(depth - 1, value ^ depth));
}

APART u32 calls(u32 rounds) {
    u32 sum = 0;
    while (rounds--) sum += tree(9, rounds);
    return sum;
}

#ifdef ON_LINUX
void __start(void) {
    const u32 result = ON_LINUX;
    register u32 number __asm__("$2") = 4001, status __asm__("$4") = result & 1;
    __asm__ volatile("syscall" : : "r"(number), "r"(status));
}
#else
int main(int what, int rounds) { return (int)(what ? calls((u32)rounds) : loops((u32)rounds)); }
#endif

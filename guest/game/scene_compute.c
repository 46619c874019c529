/* What compilers and hand-written code ask of the processor: jump tables, calls through pointers, words at
 * odd addresses, long products and quotients, code that changes. */
#include "drawing.h"
#include "scenes.h"
#include "screen_sites.h"

struct __attribute__((packed)) odd_word {
    u8 before;
    u32 word;
};

static u32 number = 1;
static u32 next_number(void) { return number = number * 1664525 + 1013904223; }

static int plus(int a, int b) { return a + b; }
static int minus(int a, int b) { return a - b; }
static int times(int a, int b) { return a * b; }
static int (*const operations[])(int, int) = {plus, minus, times};

__attribute__((noinline)) static u32 choose(u32 kind, u32 a, u32 b) {
    switch (kind) {
    case 0: return a / (b | 1);
    case 1: return (u32)((int)a % (int)(b | 1));
    case 2: return (u32)((unsigned long long)a * b >> 32);
    case 3: return (u32)((long long)(int)a * (int)b >> 32);
    case 4: return a << (b & 31) | a >> (b & 15);
    case 5: return (u32)((int)a >> (b & 31)) ^ b;
    case 6: return (int)a < (int)b ? a : ~b;
    case 7: return (u32)operations[b % 3]((int)a, (int)b);
    default: return a ^ b;
    }
}

static u32 rewrite_and_call(int value) {
    *(volatile u32*)&rewritten_instruction = 0x24820000 | (value & 0xFFFF); /* addiu v0, a0, value */
    FlushCache();
    return (u32)add_rewritten(1000);
}

static u32 add_mixture(u32 sum) {
    static struct odd_word odd[4];
    number = 1;
    for (int i = 0; i < 20000; i++) {
        const u32 a = next_number(), b = next_number();
        odd[i & 3].word = choose(a >> 28 & 15, a, b);
        sum = checksum_add(sum, odd[(i + 1) & 3].word);
    }
    const u32 words[4] = {1, 20, 300, 4000};
    sum = checksum_add(sum, sum_of_four(words, 5) + sum_of_two(words, 6) + sum_of_one(words, 7));
    sum = checksum_add(sum, countdown(9) + countdown_on(8, 70) + countdown_half(7, 600));
    for (int i = 0; i < 50; i++) {
        sum = checksum_add(sum, rewrite_and_call(i * 7));
        EnterCriticalSection();
        ExitCriticalSection();
    }
    return sum;
}

/* How soon z * z + c grows beyond 2; numbers have 12 bits behind the point. */
static int steps_to_escape(int x, int y) {
    for (int step = 0; step < 45; step++) {
        const int xx = x * x >> 12, yy = y * y >> 12;
        if (xx + yy > 4 << 12) return step;
        y = (x * y >> 11) + 640;
        x = xx - yy - 3040;
    }
    return 0;
}

#define SIDE 128
static struct texture fractal;
static int rows_done;

static void draw_fractal(void) {
    const struct piece all = {0, 0, SIDE - 1, SIDE - 1};
    draw_picture(10, 50, 20, 220, 196, &fractal, all);
    draw_rectangle(9, 50, 20 + rows_done * 196 / SIDE, 220, 1, RGB(255, 255, 255));
    draw_rectangle(DEPTHS - 1, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, RGB(10, 8, 30));
}

u32 scene_compute(void) {
    static u8 texels[SIDE][SIDE];
    static const u16 colours[16] = {0x8400, 0x2400, 0x3800, 0x5040, 0x68A0, 0x7D20, 0x7E06, 0x7F2D,
                                    0x7FF5, 0x5FFF, 0x377F, 0x1A7F, 0x01BF, 0x00FA, 0x0072, 0x004A};
    u32 sum = add_mixture(CHECKSUM_START);
    memset(texels, 0, sizeof texels);
    for (rows_done = 0; rows_done < SIDE; rows_done++) {
        for (int column = 0; column < SIDE; column++) {
            const int steps = steps_to_escape((column - SIDE / 2) * 100, (rows_done - SIDE / 2) * 74);
            texels[rows_done][column] = (u8)(steps ? 1 + steps % 15 : 0);
            sum = checksum_add(sum, (u32)steps);
        }
        if (rows_done % 8 != 7) continue;
        fractal = texture_load(9, texels[0], SIDE, colours);
        draw_fractal();
        scene_show("");
    }
    scene_hold(45, draw_fractal);
    return sum;
}

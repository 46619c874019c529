/* A scene as many programs draw it: a sky of shaded colours over the whole picture, and a wall whose corners
 * go from the geometry coprocessor through a register into the display list. One half of the wall stands
 * upright on the screen, the other leans; they share an edge that lies between two columns. */
#include "gte.h"
#include "hardware.h"

#define PAIR(x, y) ((u32)(u16)(x) | (u32)(y) << 16)
enum { WIDTH = 320, HEIGHT = 240, PAGE_X = 640, PAGE = PAGE_X / 64 | 2 << 7, DISTANCE = 1000 };

static volatile u32 vblanks;
static void count_vblank(void) { vblanks++; }

static const s16 corners[6][2] = {{-200, -150}, {15, -150}, {-200, 150}, {15, 150}, {300, -100}, {300, 200}};

/* Three at a time, as they lie on the screen. */
static void project(u32* screen) {
    for (int i = 0; i < 6; i += 3) {
        const s16(*c)[2] = corners + i;
        GTE_SET(0, PAIR(c[0][0], c[0][1]));
        GTE_SET(1, DISTANCE);
        GTE_SET(2, PAIR(c[1][0], c[1][1]));
        GTE_SET(3, DISTANCE);
        GTE_SET(4, PAIR(c[2][0], c[2][1]));
        GTE_SET(5, DISTANCE);
        GTE_COMMAND(GTE_RTPT);
        screen[i] = GTE_GET(12);
        screen[i + 1] = GTE_GET(13);
        screen[i + 2] = GTE_GET(14);
    }
}

static u32* put_wall(u32* list, const u32* screen, int a, int b, int c, int d) {
    const u32 packet[] = {0x09000000,      0x2D808080, screen[a], 0,         screen[b],
                          PAGE << 16 | 63, screen[c],  63 << 8,   screen[d], 63 << 8 | 63};
    for (int i = 0; i < 10; i++) list[i] = packet[i];
    list[0] |= (u32)(list + 10) & 0xFFFFFF;
    return list + 10;
}

static u32* put_sky(u32* list) {
    const u32 packet[] = {0x08000000, 0x38802000,      PAIR(0, 0), 0x802000,           PAIR(WIDTH, 0),
                          0xFF6000,   PAIR(0, HEIGHT), 0xFF6000,   PAIR(WIDTH, HEIGHT)};
    for (int i = 0; i < 9; i++) list[i] = packet[i];
    list[0] |= (u32)(list + 9) & 0xFFFFFF;
    return list + 9;
}

static void draw(int y) {
    static u32 lists[2][64];
    u32 screen[6], *list = lists[y != 0];
    project(screen);
    list = put_sky(list);
    list = put_wall(list, screen, 0, 1, 2, 3);
    list = put_wall(list, screen, 1, 4, 3, 5);
    *list = 0x00FFFFFF;
    GPU_cw(0xE3000000 | (u32)y << 10);
    GPU_cw(0xE4000000 | (u32)(y + HEIGHT - 1) << 10 | (WIDTH - 1));
    GPU_cw(0xE5000000 | (u32)y << 11);
    send_gpu_linked_list(lists[y != 0]);
    gpu_sync();
}

static void start(void) {
    static u16 red[64 * 64];
    EnterCriticalSection();
    EnableEvent(OpenEvent(0xF2000003, 2, EVENT_CALL, count_vblank));
    enable_timer_irq(3);
    ExitCriticalSection();
    SendGP1Command(0x00000000);
    SendGP1Command(0x08000001); /* 320 x 240, 60 Hz */
    SendGP1Command(0x06C60260);
    SendGP1Command(0x07040010);
    for (int i = 0; i < 64 * 64; i++) red[i] = 0x001F;
    GPU_dw(PAGE_X, 0, 64, 64, red);
    SendGP1Command(0x03000000);

    write_status(read_status() | 0x40000000); /* the coprocessor */
    GTE_SET_CONTROL(0, 4096);
    GTE_SET_CONTROL(1, 0);
    GTE_SET_CONTROL(2, 4096);
    GTE_SET_CONTROL(3, 0);
    GTE_SET_CONTROL(4, 4096);
    GTE_SET_CONTROL(5, 0);
    GTE_SET_CONTROL(6, 0);
    GTE_SET_CONTROL(7, 0);
    GTE_SET_CONTROL(24, WIDTH / 2 << 16);
    GTE_SET_CONTROL(25, HEIGHT / 2 << 16);
    GTE_SET_CONTROL(26, 256);
}

int main(void) {
    start();
    for (int y = 0;; y = HEIGHT - y) {
        const u32 before = vblanks;
        draw(y);
        while (vblanks - before < 2) {
        }
        SendGP1Command(0x05000000 | (u32)y << 10);
    }
}

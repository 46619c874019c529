// Uses the kernel as programs do, patches it as games do, and prints what happens.
#include "bios_calls.h"

#define I_STAT (*(volatile u32*)0x1F801070)
#define I_MASK (*(volatile u32*)0x1F801074)
#define KERNEL_WORD(address) (*(volatile u32*)(address))

enum { VBLANK_TIMER = 3 };
#define CLASS_VBLANK_TIMER 0xF2000003
#define CLASS_OWN 0xF3000001

static int calls;
static void count_call(void) { calls++; }

static void wait_for_calls(int wanted) {
    for (volatile int i = 0; *(volatile int*)&calls < wanted && i < 3000000; i++) {
    }
}

// ---- Events ----

static void deliver_events(void) {
    int marked = OpenEvent(CLASS_OWN, 4, EVENT_MARK, 0),
        called = OpenEvent(CLASS_OWN, 4, EVENT_CALL, count_call);
    int other = OpenEvent(CLASS_OWN, 8, EVENT_MARK, 0);
    DeliverEvent(CLASS_OWN, 4);
    printf("disabled: %d %d\n", TestEvent(marked), calls);
    EnableEvent(marked), EnableEvent(called), EnableEvent(other);
    DeliverEvent(CLASS_OWN, 4);
    printf("delivered: %d %d %d, other %d\n", TestEvent(marked), TestEvent(marked), calls, TestEvent(other));
    DeliverEvent(CLASS_OWN, 4);
    UnDeliverEvent(CLASS_OWN, 4);
    printf("taken back: %d\n", TestEvent(marked));
    DisableEvent(marked);
    printf("waiting for a disabled one: %d\n", WaitEvent(marked));
    int opened = 0;
    while (OpenEvent(CLASS_OWN, 1, EVENT_MARK, 0) != -1) opened++;
    printf("free events: %s\n", opened > 5 ? "enough" : "too few");
    for (int i = 0; i < opened + 3; i++) CloseEvent(0xF1000000 + i);
    CloseEvent(marked), CloseEvent(called), CloseEvent(other);
}

// ---- Interrupts ----

static void serve_vblank(void) {
    int event = OpenEvent(CLASS_VBLANK_TIMER, 2, EVENT_CALL, count_call);
    EnableEvent(event);
    calls = 0;
    printf("vblank switched on: %d\n", enable_timer_irq(VBLANK_TIMER));
    wait_for_calls(1);
    init_timer(1, 0xFFFF, 0); // counts lines
    wait_for_calls(11);
    printf("frames of 10 vblanks: %d\n", (get_timer(1) + 130) / 263);
    int old = ChangeClearRCnt(VBLANK_TIMER, 1);
    printf("old flag %d, now %d\n", old, ChangeClearRCnt(VBLANK_TIMER, 0));
    disable_timer_irq(VBLANK_TIMER);
    printf("vblanks: %s\n", calls >= 3 ? "arrived" : "missing");
    CloseEvent(event);
}

static void serve_timer(void) {
    int event = OpenEvent(0xF2000002, 2, EVENT_CALL, count_call);
    EnableEvent(event);
    calls = 0;
    init_timer(2, 10000, 0x1001);
    enable_timer_irq(2);
    wait_for_calls(5);
    disable_timer_irq(2);
    printf("timer: %s, bad timer %d\n", calls >= 5 ? "arrived" : "missing", init_timer(3, 0, 0));
    CloseEvent(event);
}

static int checks, serves, served_with;
static int check_vblank(void) { return I_STAT & I_MASK & 1 ? ++checks : 0; }
static void serve_element(int result) {
    served_with = result;
    serves++;
    I_STAT = ~1u;
}

static void chain_element(void) {
    static struct chain_element element = {0, serve_element, check_vblank, 0};
    SysEnqIntRP(2, &element);
    I_MASK |= 1;
    for (volatile int i = 0; *(volatile int*)&serves < 4 && i < 3000000; i++) {
    }
    I_MASK &= ~1u;
    SysDeqIntRP(2, &element);
    printf("chain: %d, last result %d\n", serves == checks, served_with == serves);
}

/* Who only counts leaves the acknowledging to the kernel. */
static void count_vblank(int result) { calls++; }
static void count_frames(void) {
    static struct chain_element element = {0, count_vblank, check_vblank, 0};
    SysEnqIntRP(0, &element);
    calls = 0;
    I_MASK |= 1;
    wait_for_calls(2);
    init_timer(1, 0xFFFF, 0);
    wait_for_calls(12);
    printf("frames of 10 calls: %d\n", (get_timer(1) + 130) / 263);
    I_MASK &= ~1u;
    SysDeqIntRP(0, &element);
}

static struct jump_buffer hook;
static u32 hook_stack[256];
static void hooked_exit(void) {
    calls++;
    I_STAT = ~1u;
    ReturnFromException();
}

static void hook_exit(void) {
    hook = (struct jump_buffer){.pc = (u32)hooked_exit, .sp = (u32)(hook_stack + 250)};
    calls = 0;
    HookEntryInt(&hook);
    I_MASK |= 1;
    wait_for_calls(4);
    I_MASK &= ~1u;
    const struct jump_buffer* standard = ResetEntryInt();
    printf("hook: %s, standard exit %d\n", calls >= 4 ? "called" : "not called",
           standard->pc == ((u32*)GetB0Table())[0x17]);
}

// ---- Threads ----

static int main_thread = 0xFF000000, second_thread, turns;
static u32 thread_stack[512];

static void run_second(void) {
    for (int local = 100;; local++) {
        turns += local;
        ChangeTh(main_thread);
    }
}

static void change_threads(void) {
    second_thread = OpenTh(run_second, thread_stack + 500, 0);
    int sum = 0;
    for (int i = 0; i < 10; i++) sum += ChangeTh(second_thread) * i;
    printf("threads: %x, %d turns, %d\n", second_thread, turns, sum);
    printf("closed: %d, then %d\n", CloseTh(second_thread), ChangeTh(second_thread));
    int opened = 0, first = 0;
    for (int thread; (thread = OpenTh(run_second, thread_stack + 500, 0)) != -1; opened++)
        if (!opened) first = thread;
    for (int i = 0; i < opened; i++) CloseTh(first + i);
    printf("free threads: %d from %x\n", opened, first);
}

// ---- What games change in the kernel ----

/* They find the exception handler through table C0 and the pad driver through table B0. */
static void patch_like_games(void) {
    u32* handler = (u32*)((u32*)GetC0Table())[6];
    u32* pads = (u32*)((u32*)GetB0Table())[0x5B];
    printf("handler at 0x%x\n", (u32)handler);
    // Their own first 14 instructions, which do what ours do.
    static const u32 entry[14] = {0x3C1A0000, 0x8F5A0108, 0,          0x8F5A0000, 0, 0x235A0008, 0xAF410004,
                                  0xAF420008, 0xAF43000C, 0xAF5F007C, 0x40026800, 0, 0,          0};
    EnterCriticalSection();
    for (int i = 0; i < 14; i++) handler[i] = entry[i];
    // A call from the light gun's place, through v0.
    handler[0x80 / 4] = 0x3C020000 | ((u32)count_call + 0x8000) >> 16;
    handler[0x84 / 4] = 0x24420000 | ((u32)count_call & 0xFFFF);
    handler[0x88 / 4] = 0x0040F809;
    handler[0x8C / 4] = 0;
    // The early card handler: its address comes from two instructions, then five words there change.
    u32* card_handler = (u32*)((handler[0x70 / 4] & 0xFFFF) << 16 | (handler[0x74 / 4] & 0xFFFF));
    printf("early card handler: %x\n", (u32)card_handler);
    for (int i = 0; i < 5; i++) ((volatile u32*)0x80000028)[i] = 0;
    for (int i = 0; i < 4; i++) pads[0x3D8 / 4 + i] = pads[0x4E0 / 4 + i] = 0;
    for (int i = 0; i < 11; i++) pads[0x594 / 4 + i] = 0;
    for (int i = 0; i < 5; i++) pads[0x9C8 / 4 + i] = 0;
    pads[0x1988 / 4] = 0;
    ExitCriticalSection();
    FlushCache();
    ((void (*)(const void*, int, const void*, int))(pads + 0x7A0 / 4))(0, 0, 0, 0);
    ((void (*)(void))(pads + 0x894 / 4))();
    ((void (*)(void))(pads + 0x884 / 4))();
    calls = 0;
    I_MASK |= 1;
    wait_for_calls(3);
    I_MASK &= ~1u;
    printf("patched handler: %s\n", calls >= 3 ? "calls" : "does not call");
    for (int i = 0; i < 4; i++) handler[0x80 / 4 + i] = 0;
    FlushCache();
}

// GetConf's first two instructions tell where the settings lie.
static void decode_settings(void) {
    u32 events, threads, stack;
    const u32* code = (u32*)KERNEL_WORD(0x80000474);
    const u32* setting = (u32*)((code[0] << 16) + (s16)code[1]);
    GetConf(&events, &threads, &stack);
    printf("settings: %x %x %x, %s\n", events, threads, stack,
           setting[0] == stack && setting[-1] == events && setting[-2] == threads ? "found" : "not found");
    SetConf(32, 6, 0x801FFF00);
    GetConf(&events, &threads, &stack);
    printf("new settings: %d %d %x\n", events, threads, stack);
}

// ---- The rest ----

static void use_heap(void) {
    static u32 memory[1024];
    static char* blocks[64];
    int bytes[64] = {0}, wrong = 0, failed = 0;
    InitHeap(memory, sizeof memory);
    srand(7);
    for (int turn = 0; turn < 2000; turn++) {
        int i = rand() & 63;
        for (int at = 0; at < bytes[i]; at++) wrong += blocks[i][at] != (char)(i + at);
        if (bytes[i] && rand() & 1) {
            free(blocks[i]);
            bytes[i] = 0;
            continue;
        }
        int wanted = rand() % 200 + 1;
        char* block = realloc(bytes[i] ? blocks[i] : 0, wanted);
        if (!block) {
            failed++;
            continue;
        }
        for (int at = 0; at < bytes[i] && at < wanted; at++) wrong += block[at] != (char)(i + at);
        wrong += (u32)block & 3 || block < (char*)memory || block + wanted > (char*)(memory + 1024);
        for (int at = 0; at < wanted; at++) block[at] = i + at;
        blocks[i] = block;
        bytes[i] = wanted;
    }
    for (int i = 0; i < 64; i++)
        if (bytes[i]) free(blocks[i]);
    char* all = malloc(sizeof memory - 4);
    printf("heap: %d wrong, %s refused, %s afterwards\n", wrong, failed ? "some" : "none",
           all ? "whole" : "in pieces");
}

static void jump_from_below(struct jump_buffer* buffer) {
    volatile u32 frame[64];
    frame[0] = 3;
    longjmp(buffer, frame[0]);
}

static void use_library(void) {
    struct jump_buffer buffer;
    volatile int round = 5;
    int result = setjmp(&buffer);
    if (!result) round++, jump_from_below(&buffer);
    int value;
    const char* end = atob("0b101z", &value);
    printf("setjmp %d %d, atob %d %c, atoi %d %d %d, digit %d\n", result, round, value, *end, atoi("017"),
           atoi("+5"), atoi("0x10"), todigit('?'));
    srand(1);
    printf("rand %d %d\n", rand(), rand());
    printf("krom %d %d %d, date %x, ram %d\n", Krom2RawAdd(0x8140) != Krom2RawAdd(0x9872),
           (int)(Krom2RawAdd(0x9872) - Krom2RawAdd(0x8140)), (int)Krom2RawAdd(0x9873), GetSystemInfo(0) >> 24,
           GetSystemInfo(5));
    printf("errors: %d %x, %d %x, %d %x\n", open("nothing:x", 1), _get_errno(), read(9, &value, 1),
           _get_errno(), isatty(1), _get_errno());
    write(1, "tab\tstop\n", 9);
}

int main(void) {
    deliver_events();
    serve_vblank();
    serve_timer();
    chain_element();
    count_frames();
    hook_exit();
    change_threads();
    patch_like_games();
    decode_settings();
    deliver_events();
    use_heap();
    use_library();
    const char* volatile odd = "width first: <%4-d> <%-4d>\n"; /* the compiler would warn of it */
    printf(odd, 42, 42);
    printf("end\n");
    return 0;
}

/* From the finished copy of the kernel to the program on the disc. */
#include "hardware.h"
#include "rom.h"

enum { STATUS = 0x40000401 }; /* interrupts and geometry on */
enum { DEFAULT_THREADS = 4, DEFAULT_EVENTS = 16, DEFAULT_STACK = 0x801FFF00 };

extern u8 shell_image[], shell_image_end[];
#define SHELL ((void*)0x80030000)
void start_shell(const char* text); /* start.S */

/* What SYSTEM.CNF says, and the program as it was loaded. */
static struct {
    char program[0x40];
    u32 threads, events, stack;
} settings;
static struct program_header program;

/* A cartridge in the expansion port may want to run: its entry address stands in front of a text. */
static void run_expansion(u32 address) {
    u32 entry = REGISTER32(address), letter = REGISTER8(address + 4);
    if ((entry & 0x1F800000) == 0x1F000000 && letter >= 'A' && letter <= 'Z') ((void (*)(void))entry)();
}

/* The start-up picture; with two lines of text, these instead, for as long as it makes sense before another
 * try. */
static void run_shell(const char* text) {
    memcpy(SHELL, shell_image, shell_image_end - shell_image);
    FlushCache();
    start_shell(text);
}

static void install_kernel(void) {
    init_console();
    install_vectors();
    install_call_tables();
    install_exception_handler();
    install_control_blocks(settings.events, settings.threads, settings.stack);
    install_interrupt_handlers();
    ResetEntryInt();
    InstallDevices();
    SetMem(2);
    FlushCache();
}

/* ---- SYSTEM.CNF: lines like "BOOT = cdrom:\NAME;1 ARGUMENT" ---- */

static const char* skip_spaces(const char* at) {
    while (*at == ' ' || *at == '\t') at++;
    return at;
}

static void take_boot_line(const char* value) {
    complete_name(settings.program, value, sizeof settings.program);
    while (*value > ' ') value++;
    value = skip_spaces(value);
    int length = 0;
    while ((u8)value[length] >= ' ' && length < (int)sizeof boot_argument - 1) length++;
    bzero(boot_argument, sizeof boot_argument);
    memcpy(boot_argument, value, length);
}

static void take_line(const char* line) {
    static const struct {
        const char* key;
        u32* value;
    } numbers[] = {{"TCB", &settings.threads}, {"EVENT", &settings.events}, {"STACK", &settings.stack}};
    line = skip_spaces(line);
    int key_length = strcspn(line, " \t=\r\n");
    const char* value = skip_spaces(line + key_length);
    if (*value != '=') return;
    value = skip_spaces(value + 1);
    if (key_length == 4 && !strncmp(line, "BOOT", 4)) take_boot_line(value);
    for (int i = 0; i < 3; i++)
        if (key_length == strlen(numbers[i].key) && !strncmp(line, numbers[i].key, key_length))
            *numbers[i].value = strtoul(value, 0, 16);
}

/* 0 when the disc has no such file: then it starts PSX.EXE, if that is there. */
static int read_settings(void) {
    static char text[0x800 + 1];
    strcpy(settings.program, "cdrom:\\PSX.EXE;1");
    int fd = open("cdrom:\\SYSTEM.CNF;1", OPEN_READ);
    if (fd < 0) return 0;
    int bytes = read(fd, text, sizeof text - 1);
    close(fd);
    text[bytes > 0 ? bytes : 0] = 0;
    for (const char* line = text; *line; line += strcspn(line, "\r\n"), line += strspn(line, "\r\n"))
        take_line(line);
    if (!settings.threads) settings.threads = 1; /* the program itself */
    return 1;
}

/* ---- Start ---- */

static void start_program(void) {
    install_control_blocks(settings.events, settings.threads, settings.stack);
    install_interrupt_handlers();
    if (!Load(settings.program, &program)) return;
    run_expansion(0x1F000000);
    printf("Starting %s at 0x%08x\n", settings.program, program.pc);
    program.stack = settings.stack;
    program.stack_offset = 0;
    write_status(STATUS);
    Exec(&program, 1, 0);
    system_error('B', 0x38C);
}

void boot(void) {
    run_expansion(0x1F000080);
    settings.threads = DEFAULT_THREADS;
    settings.events = DEFAULT_EVENTS;
    settings.stack = DEFAULT_STACK;
    install_kernel();
    write_status(STATUS); /* from here on exceptions go to RAM */
    run_shell(0);
    for (;;) {
        const char* text = "INSERT\nA GAME DISC";
        if (cd_reset()) {
            text = read_settings() ? "DISC CAN NOT\nBE READ" : "NO GAME\nON THIS DISC";
            start_program();
        }
        run_shell(text);
    }
}

/* Starts again with the settings that SYSTEM.CNF gave. */
void warm_boot(void) {
    write_status(0);
    install_kernel();
    start_program();
    system_error('B', 0x38B);
}

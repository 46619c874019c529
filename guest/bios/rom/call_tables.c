/* The three tables of functions that programs call by number. An empty place leads to address 0. */
#include "hardware.h"
#include "rom.h"

extern u32 low_memory[], a0_dispatch[], b0_dispatch[], c0_dispatch[], exception_entry[];

struct call_tables call_tables;

/* ---- Small functions that exist only in the tables ---- */

static int no_function(void) { return 0; }
static void missing_function(void) { system_error('F', 0); }

static void stop(int code) {
    printf("\nProgram ended with %d\n", code);
    for (;;) {
    }
}

enum { RAM_RECORD = 0x60 / 4 }; /* megabytes, 0, 0xFF */

void SetMem(int megabytes) {
    RAM_SIZE = megabytes == 8 ? 0xB88 : 0x888;
    low_memory[RAM_RECORD] = megabytes;
    low_memory[RAM_RECORD + 1] = 0;
    low_memory[RAM_RECORD + 2] = 0xFF;
}

u32 GetSystemInfo(int item) {
    extern const u32 rom_date;
    extern const char rom_version[];
    switch (item) {
    case 0: return rom_date;
    case 1: return 3;
    case 2: return (u32)rom_version;
    case 5: return low_memory[RAM_RECORD] * 1024;
    }
    return 0;
}

void* GetB0Table(void) { return call_tables.b0; }
void* GetC0Table(void) { return call_tables.c0; }
static u32 get_stack_pointer(void) { return (u32)__builtin_frame_address(0); }
static int add_console(void) { return AddDrv(&console_device); }
static int add_cd(void) { return AddDrv(&cd_device); }

/* ---- The tables ---- */

/* clang-format off */
static const void* const a0_functions[0xC0] = {
    [0x00] = open, lseek, read, write, close, ioctl, stop, isatty,
    [0x08] = getc, putc, todigit, missing_function, strtoul, strtol, abs, labs,
    [0x10] = atoi, atol, atob, setjmp, longjmp, strcat, strncat, strcmp,
    [0x18] = strncmp, strcpy, strncpy, strlen, index, rindex, strchr, strrchr,
    [0x20] = strpbrk, strspn, strcspn, strtok, strstr, toupper, tolower, bcopy,
    [0x28] = bzero, bcmp, memcpy, memset, memmove, memcmp, memchr, rand,
    [0x30] = srand, qsort, missing_function, malloc, free, lsearch, bsearch, calloc,
    [0x38] = realloc, InitHeap, stop, getchar, putchar, gets, puts, printf,
    [0x40] = unresolved_exception, LoadTest, Load, Exec, FlushCache, install_vectors, GPU_dw, gpu_send_dma,
    [0x48] = SendGP1Command, GPU_cw, GPU_cwp, send_gpu_linked_list, gpu_abort_dma, GetGPUStatus, gpu_sync,
    [0x4F] = missing_function,
    [0x50] = missing_function, LoadExec, get_stack_pointer, missing_function, _96_init, _bu_init, _96_remove,
    [0x57 ... 0x6F] = no_function,
    [0x70] = _bu_init, _96_init, _96_remove,
    [0x73 ... 0x77] = no_function,
    [0x78] = CdAsyncSeekL, no_function, no_function, no_function, CdAsyncGetStatus, no_function,
    [0x7E] = CdAsyncReadSector, no_function,
    [0x80] = no_function, CdAsyncSetMode,
    [0x82 ... 0x94] = no_function,
    [0x95] = _96_init, add_cd, _bu_init,
    [0x98] = add_console, add_console, missing_function, missing_function, SetConf, GetConf, no_function,
    [0x9F] = SetMem,
    [0xA0] = warm_boot, system_error, _96_init, _96_remove, CdGetLbn, CdReadSector, CdGetStatus,
    [0xA7 ... 0xAA] = no_function,
    [0xAB] = _card_info, _card_load, _card_auto, no_function, card_write_test,
    [0xB0 ... 0xB3] = no_function,
    [0xB4] = GetSystemInfo,
};

static const void* const b0_functions[0x5E] = {
    [0x00] = alloc_kernel_memory, free_kernel_memory, init_timer, get_timer, enable_timer_irq,
    [0x05] = disable_timer_irq, restart_timer, DeliverEvent,
    [0x08] = OpenEvent, CloseEvent, WaitEvent, TestEvent, EnableEvent, DisableEvent, OpenTh, CloseTh,
    [0x10] = ChangeTh,
    [0x12] = InitPAD2, StartPAD2, StopPAD2, PAD_init2, PAD_dr, ReturnFromException,
    [0x18] = ResetEntryInt, HookEntryInt,
    [0x1A ... 0x1F] = missing_function,
    [0x20] = UnDeliverEvent, missing_function, missing_function, missing_function,
    [0x2A] = missing_function, missing_function,
    [0x32] = open, lseek, read, write, close, ioctl,
    [0x38] = stop, isatty, getc, putc, getchar, putchar, gets, puts,
    [0x40] = cd, format, firstfile2, nextfile, rename, erase, undelete, AddDrv,
    [0x48] = DelDrv, PrintInstalledDevices, InitCARD2, StartCARD2, StopCARD2, _card_info, _card_write,
    [0x4F] = _card_read,
    [0x50] = _new_card, Krom2RawAdd, missing_function, Krom2Offset, _get_errno, _get_error, GetC0Table,
    [0x57] = GetB0Table,
    [0x58] = _card_chan, testdevice, missing_function, ChangeClearPAD, _card_status, _card_wait,
};

static const void* const c0_functions[0x1E] = {
    [0x00] = enqueue_timer_handler, enqueue_syscall_handler, SysEnqIntRP, SysDeqIntRP, free_event_slot,
    [0x05] = free_thread_slot, exception_entry, install_exception_handler,
    [0x08] = no_function, no_function, ChangeClearRCnt, missing_function, enqueue_default_handler,
    [0x0D] = SetIrqAutoAck,
    [0x0E ... 0x11] = no_function,
    [0x12] = InstallDevices, FlushStdInOutPut,
    [0x14 ... 0x19] = no_function,
    [0x1A] = set_card_find_mode, no_function, no_function, get_card_find_mode,
};
/* clang-format on */

/* The functions of the devices, for programs that call past the handles. */
static void install_device_functions(void) {
    const void* const functions[] = {
        console_device.init, console_device.open,  console_device.in_out, console_device.ioctl,
        cd_device.open,      cd_device.read,       cd_device.close,       cd_device.firstfile,
        cd_device.nextfile,  cd_device.cd,         card_device.open,      card_device.read,
        card_device.write,   card_device.close,    card_device.firstfile, card_device.nextfile,
        card_device.erase,   card_device.undelete, card_device.format,    card_device.rename,
    };
    for (u32 i = 0; i < sizeof functions / sizeof *functions; i++)
        if (functions[i]) a0_table[0x5B + i] = (u32)functions[i];
}

void install_call_tables(void) {
    memcpy(a0_table, a0_functions, sizeof a0_functions);
    memcpy(call_tables.b0, b0_functions, sizeof b0_functions);
    memcpy(call_tables.c0, c0_functions, sizeof c0_functions);
    install_device_functions();
}

/* ---- Code in low memory ---- */

/* Where a vector jumps to `target` with register t0; the kernel lies low enough for one instruction. */
static void write_call_vector(u32 address, const u32* target) {
    low_memory[address / 4] = 0x24080000 | (u32)target; /* addiu t0, zero, target */
    low_memory[address / 4 + 1] = 0x01000008;           /* jr t0 */
    low_memory[address / 4 + 2] = low_memory[address / 4 + 3] = 0;
}

void install_vectors(void) {
    u32 handler = (u32)exception_entry;
    low_memory[0x80 / 4] = 0x3C1A0000 | (handler + 0x8000) >> 16; /* lui k0 */
    low_memory[0x84 / 4] = 0x275A0000 | (handler & 0xFFFF);       /* addiu k0, k0 */
    low_memory[0x88 / 4] = 0x03400008;                            /* jr k0 */
    low_memory[0x8C / 4] = 0;
    /* Some games read address 0, and expect what a null pointer finds on the first consoles. */
    for (int i = 0; i < 4; i++) low_memory[i] = low_memory[0x80 / 4 + i];
    low_memory[0] = 3;
    write_call_vector(0xA0, a0_dispatch);
    write_call_vector(0xB0, b0_dispatch);
    write_call_vector(0xC0, c0_dispatch);
}

/* The three tables of functions that programs call by number. An empty place sends the caller to address 0.
 */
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
static const void* const a0_functions[0xc0] = {
    [0x00] = open,
    [0x01] = lseek,
    [0x02] = read,
    [0x03] = write,
    [0x04] = close,
    [0x05] = ioctl,
    [0x06] = stop,
    [0x07] = isatty,
    [0x08] = getc,
    [0x09] = putc,
    [0x0a] = todigit,
    [0x0b] = missing_function,
    [0x0c] = strtoul,
    [0x0d] = strtol,
    [0x0e] = abs,
    [0x0f] = labs,
    [0x10] = atoi,
    [0x11] = atol,
    [0x12] = atob,
    [0x13] = setjmp,
    [0x14] = longjmp,
    [0x15] = strcat,
    [0x16] = strncat,
    [0x17] = strcmp,
    [0x18] = strncmp,
    [0x19] = strcpy,
    [0x1a] = strncpy,
    [0x1b] = strlen,
    [0x1c] = index,
    [0x1d] = rindex,
    [0x1e] = strchr,
    [0x1f] = strrchr,
    [0x20] = strpbrk,
    [0x21] = strspn,
    [0x22] = strcspn,
    [0x23] = strtok,
    [0x24] = strstr,
    [0x25] = toupper,
    [0x26] = tolower,
    [0x27] = bcopy,
    [0x28] = bzero,
    [0x29] = bcmp,
    [0x2a] = memcpy,
    [0x2b] = memset,
    [0x2c] = memmove,
    [0x2d] = memcmp,
    [0x2e] = memchr,
    [0x2f] = rand,
    [0x30] = srand,
    [0x31] = qsort,
    [0x32] = missing_function,
    [0x33] = malloc,
    [0x34] = free,
    [0x35] = lsearch,
    [0x36] = bsearch,
    [0x37] = calloc,
    [0x38] = realloc,
    [0x39] = InitHeap,
    [0x3a] = stop,
    [0x3b] = getchar,
    [0x3c] = putchar,
    [0x3d] = gets,
    [0x3e] = puts,
    [0x3f] = printf,
    [0x40] = unresolved_exception,
    [0x41] = LoadTest,
    [0x42] = Load,
    [0x43] = Exec,
    [0x44] = FlushCache,
    [0x45] = install_vectors,
    [0x46] = GPU_dw,
    [0x47] = gpu_send_dma,
    [0x48] = SendGP1Command,
    [0x49] = GPU_cw,
    [0x4a] = GPU_cwp,
    [0x4b] = send_gpu_linked_list,
    [0x4c] = gpu_abort_dma,
    [0x4d] = GetGPUStatus,
    [0x4e] = gpu_sync,
    [0x4f] = missing_function,
    [0x50] = missing_function,
    [0x51] = LoadExec,
    [0x52] = get_stack_pointer,
    [0x53] = missing_function,
    [0x54] = _96_init,
    [0x55] = _bu_init,
    [0x56] = _96_remove,
    [0x57 ... 0x6f] = no_function,
    [0x70] = _bu_init,
    [0x71] = _96_init,
    [0x72] = _96_remove,
    [0x73 ... 0x77] = no_function,
    [0x78] = CdAsyncSeekL,
    [0x79 ... 0x7b] = no_function,
    [0x7c] = CdAsyncGetStatus,
    [0x7d] = no_function,
    [0x7e] = CdAsyncReadSector,
    [0x7f ... 0x80] = no_function,
    [0x81] = CdAsyncSetMode,
    [0x82 ... 0x94] = no_function,
    [0x95] = _96_init,
    [0x96] = add_cd,
    [0x97] = _bu_init,
    [0x98] = add_console,
    [0x99] = add_console,
    [0x9a] = missing_function,
    [0x9b] = missing_function,
    [0x9c] = SetConf,
    [0x9d] = GetConf,
    [0x9e] = no_function,
    [0x9f] = SetMem,
    [0xa0] = warm_boot,
    [0xa1] = system_error,
    [0xa2] = _96_init,
    [0xa3] = _96_remove,
    [0xa4] = CdGetLbn,
    [0xa5] = CdReadSector,
    [0xa6] = CdGetStatus,
    [0xa7 ... 0xaa] = no_function,
    [0xab] = _card_info,
    [0xac] = _card_load,
    [0xad] = _card_auto,
    [0xae] = no_function,
    [0xaf] = card_write_test,
    [0xb0 ... 0xb3] = no_function,
    [0xb4] = GetSystemInfo,
};

static const void* const b0_functions[0x5e] = {
    [0x00] = alloc_kernel_memory,
    [0x01] = free_kernel_memory,
    [0x02] = init_timer,
    [0x03] = get_timer,
    [0x04] = enable_timer_irq,
    [0x05] = disable_timer_irq,
    [0x06] = restart_timer,
    [0x07] = DeliverEvent,
    [0x08] = OpenEvent,
    [0x09] = CloseEvent,
    [0x0a] = WaitEvent,
    [0x0b] = TestEvent,
    [0x0c] = EnableEvent,
    [0x0d] = DisableEvent,
    [0x0e] = OpenTh,
    [0x0f] = CloseTh,
    [0x10] = ChangeTh,
    [0x12] = InitPAD2,
    [0x13] = StartPAD2,
    [0x14] = StopPAD2,
    [0x15] = PAD_init2,
    [0x16] = PAD_dr,
    [0x17] = ReturnFromException,
    [0x18] = ResetEntryInt,
    [0x19] = HookEntryInt,
    [0x1a] = missing_function,
    [0x1b] = missing_function,
    [0x1c] = missing_function,
    [0x1d] = missing_function,
    [0x1e] = missing_function,
    [0x1f] = missing_function,
    [0x20] = UnDeliverEvent,
    [0x21] = missing_function,
    [0x22] = missing_function,
    [0x23] = missing_function,
    [0x2a] = missing_function,
    [0x2b] = missing_function,
    [0x32] = open,
    [0x33] = lseek,
    [0x34] = read,
    [0x35] = write,
    [0x36] = close,
    [0x37] = ioctl,
    [0x38] = stop,
    [0x39] = isatty,
    [0x3a] = getc,
    [0x3b] = putc,
    [0x3c] = getchar,
    [0x3d] = putchar,
    [0x3e] = gets,
    [0x3f] = puts,
    [0x40] = cd,
    [0x41] = format,
    [0x42] = firstfile2,
    [0x43] = nextfile,
    [0x44] = rename,
    [0x45] = erase,
    [0x46] = undelete,
    [0x47] = AddDrv,
    [0x48] = DelDrv,
    [0x49] = PrintInstalledDevices,
    [0x4a] = InitCARD2,
    [0x4b] = StartCARD2,
    [0x4c] = StopCARD2,
    [0x4d] = _card_info,
    [0x4e] = _card_write,
    [0x4f] = _card_read,
    [0x50] = _new_card,
    [0x51] = Krom2RawAdd,
    [0x52] = missing_function,
    [0x53] = Krom2Offset,
    [0x54] = _get_errno,
    [0x55] = _get_error,
    [0x56] = GetC0Table,
    [0x57] = GetB0Table,
    [0x58] = _card_chan,
    [0x59] = testdevice,
    [0x5a] = missing_function,
    [0x5b] = ChangeClearPAD,
    [0x5c] = _card_status,
    [0x5d] = _card_wait,
};

static const void* const c0_functions[0x1e] = {
    [0x00] = enqueue_timer_handler, [0x01] = enqueue_syscall_handler,   [0x02] = SysEnqIntRP,
    [0x03] = SysDeqIntRP,           [0x04] = free_event_slot,           [0x05] = free_thread_slot,
    [0x06] = exception_entry,       [0x07] = install_exception_handler, [0x08 ... 0x09] = no_function,
    [0x0a] = ChangeClearRCnt,       [0x0b] = missing_function,          [0x0c] = enqueue_default_handler,
    [0x0d] = SetIrqAutoAck,         [0x0e ... 0x11] = no_function,      [0x12] = InstallDevices,
    [0x13] = FlushStdInOutPut,      [0x14 ... 0x19] = no_function,      [0x1a] = set_card_find_mode,
    [0x1b ... 0x1c] = no_function,  [0x1d] = get_card_find_mode,
};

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

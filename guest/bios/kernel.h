/* What the files of the BIOS share: the tables in low memory that games read and change, and the calls of
   each file that others use. The functions that programs call are declared in bios_calls.h. */
#ifndef KERNEL_H
#define KERNEL_H

#include "bios_calls.h"

/* ---- Low memory; the linker script gives the addresses ---- */

struct exception_chain {
    struct chain_element* first;
    u32 unused;
};

struct thread {
    u32 status; /* THREAD_FREE or THREAD_USED */
    u32 unused;
    u32 r[32];
    u32 epc, hi, lo, sr, cause;
    u32 spare[9];
};
#define EXCEPTION_CODE(thread) ((thread)->cause >> 2 & 31)
enum { THREAD_FREE = 0x1000, THREAD_USED = 0x4000 };

struct process {
    struct thread* current;
};

struct event {
    u32 event_class;
    u32 status;
    u32 spec;
    u32 mode;
    void (*handler)(void);
    u32 unused[2];
};
enum { EVENT_FREE = 0, EVENT_DISABLED = 0x1000, EVENT_WAITING = 0x2000, EVENT_READY = 0x4000 };

struct device;
struct file {
    u32 mode; /* 0: the block is free */
    u32 disc_or_port;
    void* transfer_address;
    u32 transfer_bytes;
    u32 position;
    u32 device_flags;
    u32 error;
    struct device* device;
    u32 size;
    u32 first_sector;
    u32 index;
};

enum { DEVICE_CONSOLE = 0x01, DEVICE_TTY = 0x02, DEVICE_BLOCKS = 0x14 };
struct device {
    const char* name; /* null: the block is free */
    u32 flags;
    u32 sector_bytes;
    const char* long_name;
    int (*init)(void);
    int (*open)(struct file* file, const char* path, u32 mode);
    int (*in_out)(struct file* file, int command); /* moves transfer_bytes; 1 reads, 2 writes */
    int (*close)(struct file* file);
    int (*ioctl)(struct file* file, int command, int argument);
    int (*read)(struct file* file, void* target, int bytes);
    int (*write)(struct file* file, const void* source, int bytes);
    int (*erase)(struct file* file, const char* path);
    int (*undelete)(struct file* file, const char* path);
    struct search_entry* (*firstfile)(struct file* file, const char* pattern, struct search_entry* entry);
    struct search_entry* (*nextfile)(struct file* file, struct search_entry* entry);
    int (*format)(struct file* file, const char* path);
    int (*cd)(struct file* file, const char* path);
    int (*rename)(struct file* file, const char* old_path, const char* new_path);
    int (*remove)(void);
    int (*testdevice)(struct file* file, const char* path);
};

struct kernel_tables { /* each an address and a size in bytes */
    struct exception_chain* chains;
    u32 chains_bytes;
    struct process* process;
    u32 process_bytes;
    struct thread* threads;
    u32 threads_bytes;
    u32 unused1[2];
    struct event* events;
    u32 events_bytes;
    u32 unused2[6];
    struct file* files;
    u32 files_bytes;
    u32 unused3[2];
    struct device* devices;
    u32 devices_bytes;
};
enum { FILE_COUNT = 16, DEVICE_COUNT = 10 };

extern struct kernel_tables kernel_tables; /* 0x100 */
extern char boot_argument[0x80];           /* 0x180 */
extern u32 a0_table[0xC0];                 /* 0x200 */
/* Function numbers 0x80 and up of table C0 reach B0 from its start, so the two lie side by side. */
extern struct call_tables {
    u32 c0[0x80];
    u32 b0[0x100];
} call_tables;

/* ---- Event classes and specs ---- */

enum {
    CLASS_VBLANK = 0xF0000001,
    CLASS_CD = 0xF0000003,
    CLASS_EXCEPTION = 0xF0000010,
    CLASS_CARD = 0xF0000011,
    CLASS_TIMER0 = 0xF2000000,
    CLASS_CARD_FILES = 0xF4000001,
};
enum {
    SPEC_INTERRUPTED = 0x0002,
    SPEC_DONE = 0x0004,
    SPEC_ACKNOWLEDGED = 0x0010,
    SPEC_COMPLETED = 0x0020,
    SPEC_DATA_END = 0x0080,
    SPEC_TIMEOUT = 0x0100,
    SPEC_INTERRUPT = 0x1000,
    SPEC_NEW_DEVICE = 0x2000,
    SPEC_SYSTEM_CALL = 0x4000,
    SPEC_ERROR = 0x8000,
    SPEC_WRITE_FAILED = 0x8001,
};

/* ---- Errors of the file functions ---- */

enum {
    ERROR_NOT_FOUND = 0x02,
    ERROR_PORT = 0x06,
    ERROR_HANDLE = 0x09,
    ERROR_GENERAL = 0x10,
    ERROR_EXISTS = 0x11,
    ERROR_RENAME = 0x12,
    ERROR_DEVICE = 0x13,
    ERROR_ARGUMENT = 0x16,
    ERROR_NO_HANDLE = 0x18,
    ERROR_CARD_FULL = 0x1C,
};

/* ---- exceptions.c, exceptions.S ---- */

void install_exception_handler(void); /* the code that games patch; once, before the first exception */
void install_interrupt_handlers(void);
void install_element(int priority, struct chain_element* element, int (*check)(void), void (*serve)(int));
void interrupt_taken(int irq); /* an event has it; acknowledge it unless a program's hook does */
void return_from_exception(void) __attribute__((noreturn));
void enqueue_syscall_handler(int priority);
void enqueue_default_handler(int priority);

/* ---- errors.c ---- */

void system_error(int type, int code) __attribute__((noreturn));
void unresolved_exception(void) __attribute__((noreturn));

/* ---- control_blocks.c ---- */

void install_control_blocks(u32 events, u32 threads, u32 stack);
int free_event_slot(void);
int free_thread_slot(void);

/* ---- events.c ---- */

int deliver_event(u32 event_class, u32 spec); /* how many events it reached */

/* ---- timers.c, pads.c, card_sectors.c ---- */

void enqueue_timer_handler(int priority);
void enqueue_card_handler(int priority);

extern u8 cards_started; /* by StartCARD2 */

/* One sector moves per frame. `done` runs in the interrupt that ends the transfer. All return 0 when the slot
   is busy, the sector doesn't exist, or nothing moves sectors yet. */
enum card_result { CARD_DONE, CARD_ABSENT, CARD_CHANGED, CARD_WRITE_FAILED, CARD_ERROR };
typedef void (*card_callback)(int slot, enum card_result result);
int start_card_read(int port, int sector, void* target, card_callback done);
int start_card_write(int port, int sector, const void* source, card_callback done);
int start_card_probe(int port, card_callback done);
int card_transfer_active(void);
void serve_card_frame(void); /* at VBlank, after the pads were read */

/* ---- controller_port.c ---- */

void port_select(int port);
void port_release(void);
void port_send(int byte);
int port_receive(void); /* the byte that came back for the one sent */
void port_acknowledge(void);
int port_exchange(int byte); /* both, and waits; -1 when the device wants no further byte */

/* ---- cd_drive.c ---- */

void enqueue_cd_handlers(int priority);
int cd_reset(void); /* 1 when a readable disc is in the drive */

/* ---- files.c, cd_files.c, card_files.c, console.c ---- */

extern int file_error;                       /* what _get_errno reports */
int fail(struct file* file, int error);      /* stores the error, returns -1 */
int fail_call(struct file* file, int error); /* the same, returns 0 */
int AddDrv(const struct device* device);
int DelDrv(const char* name);
void InstallDevices(void);
void PrintInstalledDevices(void);
int testdevice(const char* name);
void FlushStdInOutPut(void);
int name_matches(const char* pattern, const char* name);
extern const struct device cd_device, card_device, console_device;
void init_console(void);

/* ---- heap.c ---- */

void init_kernel_heap(void);

#endif

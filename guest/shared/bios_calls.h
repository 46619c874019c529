/* The BIOS functions that guest programs call (stubs in bios_calls.S). Every guest program is linked with
 * them. */
#ifndef BIOS_CALLS_H
#define BIOS_CALLS_H

typedef unsigned char u8;
typedef unsigned short u16;
typedef unsigned int u32;
typedef signed char s8;
typedef short s16;
typedef int s32;

/* Files: "cdrom:\NAME;1", "bu00:NAME", "bu10:NAME". */
#define OPEN_READ 0x0001u
#define OPEN_WRITE 0x0002u
#define OPEN_CREATE 0x0200u
#define OPEN_ASYNC 0x8000u
#define OPEN_BLOCKS(n) ((u32)(n) << 16) /* size of a new card file in blocks of 8 KB */

struct search_entry {
    char name[20];
    u32 attribute, size, link, first_sector;
    char unused[4];
};

int open(const char* name, u32 mode);
int lseek(int fd, int offset, int whence);
int read(int fd, void* target, int bytes);
int write(int fd, const void* source, int bytes);
int close(int fd);
int ioctl(int fd, int command, int argument);
int isatty(int fd);
int getc(int fd);
int putc(int character, int fd);
int cd(const char* path);
int format(const char* device);
struct search_entry* firstfile2(const char* pattern, struct search_entry* entry);
struct search_entry* nextfile(struct search_entry* entry);
int rename(const char* old_name, const char* new_name);
int erase(const char* name);
int undelete(const char* name);
int _get_errno(void);
int _get_error(int fd);

/* Programs and system. */
struct program_header { /* bytes 0x10 to 0x4B of a PS-X EXE */
    u32 pc, gp, load_address, size, data_address, data_size, zero_address, zero_size, stack, stack_offset;
    u32 saved_ra, saved_sp, saved_fp, saved_gp, saved_s0;
};

void exit(int code) __attribute__((noreturn));
int LoadTest(const char* name, struct program_header* header);
int Load(const char* name, struct program_header* header);
int Exec(struct program_header* header, int argument1, int argument2);
void LoadExec(const char* name, u32 stack, u32 offset);
void FlushCache(void);
void SetConf(u32 events, u32 threads, u32 stack);
void GetConf(u32* events, u32* threads, u32* stack);
void SetMem(int megabytes);
u32 GetSystemInfo(int index);
void* GetB0Table(void);
void* GetC0Table(void);

/* Events, threads, timers, interrupts. */
#define EVENT_CALL 0x1000u /* mode: run the handler */
#define EVENT_MARK 0x2000u /* mode: become ready for TestEvent and WaitEvent */

struct chain_element {
    struct chain_element* next;
    void (*serve)(int result); /* runs when `check` returned nonzero */
    int (*check)(void);
    u32 unused;
};
struct jump_buffer {
    u32 pc, sp, fp, s[8], gp;
};

void DeliverEvent(u32 event_class, u32 spec);
void UnDeliverEvent(u32 event_class, u32 spec);
int OpenEvent(u32 event_class, u32 spec, u32 mode, void (*handler)(void));
int CloseEvent(int event);
int WaitEvent(int event);
int TestEvent(int event);
int EnableEvent(int event);
int DisableEvent(int event);
int OpenTh(void (*entry)(void), void* stack, void* gp);
int CloseTh(int thread);
int ChangeTh(int thread);
int init_timer(int timer, int target, int flags);
int get_timer(int timer);
int enable_timer_irq(int timer);
int disable_timer_irq(int timer);
int restart_timer(int timer);
int EnterCriticalSection(void);
void ExitCriticalSection(void);
void ReturnFromException(void) __attribute__((noreturn));
struct jump_buffer* ResetEntryInt(void);
void HookEntryInt(struct jump_buffer* buffer);
int SysEnqIntRP(int priority, struct chain_element* element);
int SysDeqIntRP(int priority, struct chain_element* element);
int ChangeClearRCnt(int timer, int flag);
void SetIrqAutoAck(int irq, int flag);

/* Pads and memory cards. A port is 0x00 or 0x10, a slot 0 or 1. */
int InitPAD2(void* buffer1, int bytes1, void* buffer2, int bytes2);
int StartPAD2(void);
int StopPAD2(void);
int PAD_init2(u32 type, u32* buttons, int unused1, int unused2);
u32 PAD_dr(void);
int ChangeClearPAD(int flag);
int InitCARD2(int pad_enable);
int StartCARD2(void);
int StopCARD2(void);
void _bu_init(void);
int _card_info(int port);
int _card_load(int port);
int _card_auto(int flag);
int card_write_test(int port);
int _card_write(int port, int sector, const void* source);
int _card_read(int port, int sector, void* target);
void _new_card(void);
int _card_chan(void);
int _card_status(int slot);
int _card_wait(int slot);
void set_card_find_mode(int mode);
int get_card_find_mode(void);

/* CD. */
int _96_init(void);
int _96_remove(void);
int CdAsyncSeekL(const u8* bcd_position);
int CdAsyncGetStatus(u8* target);
int CdAsyncReadSector(int count, void* target, int mode);
int CdAsyncSetMode(int mode);
int CdGetLbn(const char* name);
int CdReadSector(int count, int sector, void* target);
int CdGetStatus(void);

/* GPU. */
int GPU_dw(int x, int y, int width, int height, const void* source);
int gpu_send_dma(int x, int y, int width, int height, const void* source);
void SendGP1Command(u32 word);
int GPU_cw(u32 word);
int GPU_cwp(const u32* source, int words);
void send_gpu_linked_list(const void* source);
void gpu_abort_dma(void);
u32 GetGPUStatus(void);
int gpu_sync(void);

/* Heap and console. */
void InitHeap(void* address, u32 bytes);
void* malloc(u32 bytes);
void free(void* block);
void* calloc(u32 count, u32 bytes);
void* realloc(void* block, u32 bytes);
void* alloc_kernel_memory(u32 bytes);
void free_kernel_memory(void* block);
int getchar(void);
int putchar(int character);
char* gets(char* buffer);
int puts(const char* text);
int printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
const u8* Krom2RawAdd(u32 shift_jis);

/* C library. */
int todigit(int character);
u32 strtoul(const char* text, char** end, int base);
int strtol(const char* text, char** end, int base);
int abs(int value);
int labs(int value);
int atoi(const char* text);
int atol(const char* text);
char* atob(const char* text, int* value);
int setjmp(struct jump_buffer* buffer) __attribute__((returns_twice));
void longjmp(struct jump_buffer* buffer, int value) __attribute__((noreturn));
char* strcat(char* target, const char* source);
char* strncat(char* target, const char* source, int count);
int strcmp(const char* a, const char* b);
int strncmp(const char* a, const char* b, int count);
char* strcpy(char* target, const char* source);
char* strncpy(char* target, const char* source, int count);
int strlen(const char* text);
char* index(const char* text, int character);
char* rindex(const char* text, int character);
char* strchr(const char* text, int character);
char* strrchr(const char* text, int character);
char* strpbrk(const char* text, const char* set);
int strspn(const char* text, const char* set);
int strcspn(const char* text, const char* set);
char* strtok(char* text, const char* separators);
char* strstr(const char* text, const char* part);
int toupper(int character);
int tolower(int character);
void* bcopy(const void* source, void* target, int bytes);
void* bzero(void* target, int bytes);
int bcmp(const void* a, const void* b, int bytes);
void* memcpy(void* target, const void* source, unsigned bytes);
void* memset(void* target, int value, unsigned bytes);
void* memmove(void* target, const void* source, unsigned bytes);
int memcmp(const void* a, const void* b, unsigned bytes);
void* memchr(const void* memory, int value, unsigned bytes);
int rand(void);
void srand(u32 seed);
void qsort(void* base, int count, int bytes, int (*compare)(const void*, const void*));
void* lsearch(const void* key, void* base, int* count, int bytes, int (*compare)(const void*, const void*));
void* bsearch(const void* key, const void* base, int count, int bytes,
              int (*compare)(const void*, const void*));

#endif

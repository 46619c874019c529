/* Calls into the BIOS for guest programs: each stub puts its function number in t1 and jumps to the vector of its
   table. The linker drops the unused ones; a program's own function of the same name wins. */
    .set noreorder

    .macro bios_call vector, number, name
    .section .text.bios_call.\name, "ax"
    .weak \name
    .type \name, @function
\name:
    li      $10, \vector
    jr      $10
    li      $9, \number
    .size \name, . - \name
    .endm

    .macro system_call number, name
    .section .text.bios_call.\name, "ax"
    .weak \name
    .type \name, @function
\name:
    li      $4, \number
    syscall
    jr      $31
    nop
    .size \name, . - \name
    .endm

    system_call 1, EnterCriticalSection
    system_call 2, ExitCriticalSection

    bios_call 0xA0, 0x00, open
    bios_call 0xA0, 0x01, lseek
    bios_call 0xA0, 0x02, read
    bios_call 0xA0, 0x03, write
    bios_call 0xA0, 0x04, close
    bios_call 0xA0, 0x05, ioctl
    bios_call 0xA0, 0x06, exit
    bios_call 0xA0, 0x07, isatty
    bios_call 0xA0, 0x08, getc
    bios_call 0xA0, 0x09, putc
    bios_call 0xA0, 0x0A, todigit
    bios_call 0xA0, 0x0C, strtoul
    bios_call 0xA0, 0x0D, strtol
    bios_call 0xA0, 0x0E, abs
    bios_call 0xA0, 0x0F, labs
    bios_call 0xA0, 0x10, atoi
    bios_call 0xA0, 0x11, atol
    bios_call 0xA0, 0x12, atob
    bios_call 0xA0, 0x13, setjmp
    bios_call 0xA0, 0x14, longjmp
    bios_call 0xA0, 0x15, strcat
    bios_call 0xA0, 0x16, strncat
    bios_call 0xA0, 0x17, strcmp
    bios_call 0xA0, 0x18, strncmp
    bios_call 0xA0, 0x19, strcpy
    bios_call 0xA0, 0x1A, strncpy
    bios_call 0xA0, 0x1B, strlen
    bios_call 0xA0, 0x1C, index
    bios_call 0xA0, 0x1D, rindex
    bios_call 0xA0, 0x1E, strchr
    bios_call 0xA0, 0x1F, strrchr
    bios_call 0xA0, 0x20, strpbrk
    bios_call 0xA0, 0x21, strspn
    bios_call 0xA0, 0x22, strcspn
    bios_call 0xA0, 0x23, strtok
    bios_call 0xA0, 0x24, strstr
    bios_call 0xA0, 0x25, toupper
    bios_call 0xA0, 0x26, tolower
    bios_call 0xA0, 0x27, bcopy
    bios_call 0xA0, 0x28, bzero
    bios_call 0xA0, 0x29, bcmp
    bios_call 0xA0, 0x2A, memcpy
    bios_call 0xA0, 0x2B, memset
    bios_call 0xA0, 0x2C, memmove
    bios_call 0xA0, 0x2D, memcmp
    bios_call 0xA0, 0x2E, memchr
    bios_call 0xA0, 0x2F, rand
    bios_call 0xA0, 0x30, srand
    bios_call 0xA0, 0x31, qsort
    bios_call 0xA0, 0x33, malloc
    bios_call 0xA0, 0x34, free
    bios_call 0xA0, 0x35, lsearch
    bios_call 0xA0, 0x36, bsearch
    bios_call 0xA0, 0x37, calloc
    bios_call 0xA0, 0x38, realloc
    bios_call 0xA0, 0x39, InitHeap
    bios_call 0xA0, 0x3B, getchar
    bios_call 0xA0, 0x3C, putchar
    bios_call 0xA0, 0x3D, gets
    bios_call 0xA0, 0x3E, puts
    bios_call 0xA0, 0x3F, printf
    bios_call 0xA0, 0x41, LoadTest
    bios_call 0xA0, 0x42, Load
    bios_call 0xA0, 0x43, Exec
    bios_call 0xA0, 0x44, FlushCache
    bios_call 0xA0, 0x46, GPU_dw
    bios_call 0xA0, 0x47, gpu_send_dma
    bios_call 0xA0, 0x48, SendGP1Command
    bios_call 0xA0, 0x49, GPU_cw
    bios_call 0xA0, 0x4A, GPU_cwp
    bios_call 0xA0, 0x4B, send_gpu_linked_list
    bios_call 0xA0, 0x4C, gpu_abort_dma
    bios_call 0xA0, 0x4D, GetGPUStatus
    bios_call 0xA0, 0x4E, gpu_sync
    bios_call 0xA0, 0x51, LoadExec
    bios_call 0xA0, 0x70, _bu_init
    bios_call 0xA0, 0x71, _96_init
    bios_call 0xA0, 0x72, _96_remove
    bios_call 0xA0, 0x78, CdAsyncSeekL
    bios_call 0xA0, 0x7C, CdAsyncGetStatus
    bios_call 0xA0, 0x7E, CdAsyncReadSector
    bios_call 0xA0, 0x81, CdAsyncSetMode
    bios_call 0xA0, 0x9C, SetConf
    bios_call 0xA0, 0x9D, GetConf
    bios_call 0xA0, 0x9F, SetMem
    bios_call 0xA0, 0xA4, CdGetLbn
    bios_call 0xA0, 0xA5, CdReadSector
    bios_call 0xA0, 0xA6, CdGetStatus
    bios_call 0xA0, 0xAB, _card_info
    bios_call 0xA0, 0xAC, _card_load
    bios_call 0xA0, 0xAD, _card_auto
    bios_call 0xA0, 0xAF, card_write_test
    bios_call 0xA0, 0xB4, GetSystemInfo

    bios_call 0xB0, 0x00, alloc_kernel_memory
    bios_call 0xB0, 0x01, free_kernel_memory
    bios_call 0xB0, 0x02, init_timer
    bios_call 0xB0, 0x03, get_timer
    bios_call 0xB0, 0x04, enable_timer_irq
    bios_call 0xB0, 0x05, disable_timer_irq
    bios_call 0xB0, 0x06, restart_timer
    bios_call 0xB0, 0x07, DeliverEvent
    bios_call 0xB0, 0x08, OpenEvent
    bios_call 0xB0, 0x09, CloseEvent
    bios_call 0xB0, 0x0A, WaitEvent
    bios_call 0xB0, 0x0B, TestEvent
    bios_call 0xB0, 0x0C, EnableEvent
    bios_call 0xB0, 0x0D, DisableEvent
    bios_call 0xB0, 0x0E, OpenTh
    bios_call 0xB0, 0x0F, CloseTh
    bios_call 0xB0, 0x10, ChangeTh
    bios_call 0xB0, 0x12, InitPAD2
    bios_call 0xB0, 0x13, StartPAD2
    bios_call 0xB0, 0x14, StopPAD2
    bios_call 0xB0, 0x15, PAD_init2
    bios_call 0xB0, 0x16, PAD_dr
    bios_call 0xB0, 0x17, ReturnFromException
    bios_call 0xB0, 0x18, ResetEntryInt
    bios_call 0xB0, 0x19, HookEntryInt
    bios_call 0xB0, 0x20, UnDeliverEvent
    bios_call 0xB0, 0x40, cd
    bios_call 0xB0, 0x41, format
    bios_call 0xB0, 0x42, firstfile2
    bios_call 0xB0, 0x43, nextfile
    bios_call 0xB0, 0x44, rename
    bios_call 0xB0, 0x45, erase
    bios_call 0xB0, 0x46, undelete
    bios_call 0xB0, 0x47, AddDrv
    bios_call 0xB0, 0x48, DelDrv
    bios_call 0xB0, 0x4A, InitCARD2
    bios_call 0xB0, 0x4B, StartCARD2
    bios_call 0xB0, 0x4C, StopCARD2
    bios_call 0xB0, 0x4E, _card_write
    bios_call 0xB0, 0x4F, _card_read
    bios_call 0xB0, 0x50, _new_card
    bios_call 0xB0, 0x51, Krom2RawAdd
    bios_call 0xB0, 0x54, _get_errno
    bios_call 0xB0, 0x55, _get_error
    bios_call 0xB0, 0x56, GetC0Table
    bios_call 0xB0, 0x57, GetB0Table
    bios_call 0xB0, 0x58, _card_chan
    bios_call 0xB0, 0x5B, ChangeClearPAD
    bios_call 0xB0, 0x5C, _card_status
    bios_call 0xB0, 0x5D, _card_wait

    bios_call 0xC0, 0x02, SysEnqIntRP
    bios_call 0xC0, 0x03, SysDeqIntRP
    bios_call 0xC0, 0x0A, ChangeClearRCnt
    bios_call 0xC0, 0x0D, SetIrqAutoAck
    bios_call 0xC0, 0x1A, set_card_find_mode
    bios_call 0xC0, 0x1D, get_card_find_mode

/* As psx_exe.ld, but with one function at a certain distance from the start: the scenes and all tables come before it,
   the rest of the code behind it. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(_start)
/* Called only by code that comes from the disc. */
EXTERN(car_steer car_move race_random course_place sine square_root)
PHDRS { image PT_LOAD; }
SECTIONS
{
    . = 0x8000F800;
    .exe_header : { KEEP(*(.exe_header)) . = ALIGN(0x800); } :image
    .text 0x80010000 : {
        __text_start = .;
        KEEP(*(.start))
        . = 0x68;
        KEEP(*(.near_enough)) /* a longer view looks for its third instruction at 0x80010070 */
        *scene*.o(.text .text.*)
        *(.rodata .rodata.*)
        . = 0xA954;
        KEEP(*(.placed))
        *(.text .text.*)
        . = ALIGN(16);
    } :image
    .data : { *(.data .data.* .sdata .sdata.*) LONG(0) . = ALIGN(0x800); __image_end = .; } :image
    .bss (NOLOAD) : { __bss_start = .; *(.sbss .sbss.* .bss .bss.* COMMON) . = ALIGN(16); __bss_end = .; }
    __heap_start = .;
    __image_size = __image_end - __text_start;
    __bss_size = __bss_end - __bss_start;
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

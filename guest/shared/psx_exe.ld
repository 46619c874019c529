/* A PS-X EXE: 2 KB header, then text and data from 0x80010000, padded to whole sectors. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(_start)
PHDRS { image PT_LOAD; }
SECTIONS
{
    . = 0x8000F800;
    .exe_header : { KEEP(*(.exe_header)) . = ALIGN(0x800); } :image
    .text 0x80010000 : { __text_start = .; KEEP(*(.start)) *(.text .text.*) . = ALIGN(16); __text_end = .; } :image
    .rodata : { *(.rodata .rodata.*) . = ALIGN(16); } :image
    .data : { *(.data .data.* .sdata .sdata.*) LONG(0) . = ALIGN(0x800); } :image
    /* A program that needs a function at a certain address puts it into .placed and defines __placed_offset. */
    PROVIDE(__placed_offset = . - __text_start);
    .placed __text_start + __placed_offset : { *(.placed) . = ALIGN(0x800); __image_end = .; } :image
    .bss (NOLOAD) : { __bss_start = .; *(.sbss .sbss.* .bss .bss.* COMMON) . = ALIGN(16); __bss_end = .; }
    __heap_start = .;
    __image_size = __image_end - __text_start;
    __bss_size = __bss_end - __bss_start;
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

/* A PS-X EXE whose sites stand where the game has them. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(_start)
SECTIONS
{
    . = 0x8000F800;
    .exe_header : { KEEP(*(.exe_header)) . = ALIGN(0x800); }
    .text 0x80010000 : { __text_start = .; KEEP(*(.sites)) KEEP(*(.start)) . = ALIGN(0x800); __image_end = .; }
    __image_size = __image_end - __text_start;
    __bss_start = .;
    __bss_size = 0;
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.pdr) *(.comment) *(.gnu.attributes) }
}

/* Code that the game reads from the disc into RAM above itself. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(shape)
SECTIONS
{
    .text 0x800C0000 : { KEEP(*(.start)) *(.text .text.* .rodata .rodata.* .data .data.*) . = ALIGN(2048); }
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

OUTPUT_FORMAT("elf32-tradlittlemips")
ENTRY(_start)
SECTIONS
{
    . = 0x400000;
    .text : { *(.text .text.* .rodata .rodata.*) }
    . = ALIGN(0x10000);
    .data : { *(.data .data.*) }
    .bss : { *(.bss .bss.* COMMON) }
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.pdr) *(.comment) *(.gnu.attributes) }
}

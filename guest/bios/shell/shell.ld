/* The shell, as it runs in RAM. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(shell)
SECTIONS
{
    .text 0x80030000 : { KEEP(*(.start)) *(.text .text.*) *(.rodata .rodata.*) *(.data .data.*) . = ALIGN(16); }
    .bss (NOLOAD) : { *(.bss .bss.*) }
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

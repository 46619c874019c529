/* Code that the game reads from the disc into RAM above itself, with its data beside it. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
SECTIONS
{
    .text load_address : {
        KEEP(*(.start)) *(.text .text.* .rodata .rodata.* .data .data.* .sdata .sdata.* .sbss .sbss.* .bss .bss.* COMMON)
        . = ALIGN(2048);
    }
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

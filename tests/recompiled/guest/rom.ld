OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(reset)
SECTIONS
{
    .rom 0xBFC00000 : { KEEP(*(.rom)) }
    /DISCARD/ : { *(*) }
}

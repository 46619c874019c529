/* Where everything in the BIOS goes. The layouts set KERNEL_OFFSET and SHELL_OFFSET, the places of the kernel and the
   shell in the image, and kernel_entry, the address at which the kernel is entered. */
OUTPUT_FORMAT("elf32-tradlittlemips")
OUTPUT_ARCH(mips)
ENTRY(reset)

ROM = 0xBFC00000;
GLYPH_OFFSET = 0x66000;

low_memory = 0;
kernel_tables = 0x100;
text_ring = 0x170;
boot_argument = 0x180;
a0_table = 0x200;
kernel_heap_start = 0xE000;
kernel_heap_end = 0x10000;

SECTIONS
{
    .rom ROM : AT(0)
    {
        KEEP(*(.reset))
        */rom/*.o(.text .text.* .rodata .rodata.*)
        . = ALIGN(16);
    }
    ASSERT(SIZEOF(.rom) <= KERNEL_OFFSET, "the ROM's own code reaches into the kernel")

    /* Games know the distance of the exception handler from address 0, and distances inside the pad driver. */
    .kernel 0x500 : AT(KERNEL_OFFSET)
    {
        KEEP(*(.kernel_start))
        */kernel/events.c.o(.text .text.*)
        */kernel/exceptions.S.o(.text .text.*)
        . = 0xC80 - 0x500;
        KEEP(*(.exception_entry))
        */kernel/*.o(.text .text.*)
        KEEP(*(.pad_patches))
        */kernel/*.o(.rodata .rodata.*)
        . = ALIGN(16);
    }
    kernel_image = ROM + KERNEL_OFFSET;
    kernel_image_end = kernel_image + SIZEOF(.kernel);
    ASSERT(KERNEL_OFFSET + SIZEOF(.kernel) <= SHELL_OFFSET, "the kernel reaches into the shell")

    .variables (NOLOAD) :
    {
        kernel_variables = .;
        *(.bss .bss.* COMMON)
        . = ALIGN(16);
        . += 0x400;
        boot_stack = . - 0x20;
        kernel_variables_end = .;
    }
    ASSERT(kernel_variables_end <= 0xDF80, "the kernel's variables reach into the space for games")

    .shell ROM + SHELL_OFFSET : AT(SHELL_OFFSET) { KEEP(*(.shell_image)) }
    .glyphs ROM + GLYPH_OFFSET : AT(GLYPH_OFFSET) { KEEP(*(.glyphs)) . = 0x80000 - GLYPH_OFFSET; }

    /* Variables with a value would have to be copied each time the kernel starts. */
    .data : { *(.data .data.* .sdata .sdata.*) }
    ASSERT(SIZEOF(.data) == 0, "give variables their values in code")
    /DISCARD/ : { *(.reginfo) *(.MIPS.*) *(.mdebug.*) *(.pdr) *(.comment) *(.gnu.attributes) *(.eh_frame) }
}

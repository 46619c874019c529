/* The same BIOS arranged as the consoles' own images are: for tests of what finds its way around an unknown one. */
KERNEL_OFFSET = 0x10000;
SHELL_OFFSET = 0x18000;
kernel_entry = 0xA0000500;
INCLUDE sections.ld

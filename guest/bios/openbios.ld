/* The image that ships with the game. */
KERNEL_OFFSET = 0x8000;
SHELL_OFFSET = 0x10000;
kernel_entry = 0x500;
INCLUDE sections.ld

/* Data files that the ROM carries. */
    .section .shell_image, "a"
    .globl shell_image
    .globl shell_image_end
shell_image:
    .incbin "bios_shell.bin"
    .balign 16
shell_image_end:

    .section .glyphs, "a"
    .globl glyphs
glyphs:
    .incbin "rom/glyphs.bin"

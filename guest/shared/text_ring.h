/* Where our BIOS leaves what the guest prints: a ring of characters in kernel memory, described by a record
   at a fixed address. A reader copies the characters between its own count and `written` once a frame; the
   kernel has 64 KB for everything, so the ring holds 8 KB, more than a program can print in a frame. */
#ifndef TEXT_RING_H
#define TEXT_RING_H

#define TEXT_RING_RECORD                                                                                     \
    0x170u /* physical address of the three words below; all zero before the kernel runs */

struct text_ring {
    unsigned address; /* of the first character */
    unsigned size;    /* a power of two */
    unsigned written; /* characters since reset; the next one goes to address + written % size */
};

#endif

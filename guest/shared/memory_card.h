/* How a program begins to use the first memory card. */
#ifndef MEMORY_CARD_H
#define MEMORY_CARD_H

#include "bios_calls.h"

/* A card that was put in since the last time says so until its test frame is written; then its directory is
 * read. 0 when there is no card, or none that answers. */
static inline int greet_card(void) {
    static const u32 ends[4] = {0x0004, 0x0100, 0x2000, 0x8000}; /* done, no answer, new card, error */
    int events[4], ended = -1;
    InitCARD2(1);
    _bu_init();
    StartCARD2();
    for (int i = 0; i < 4; i++) EnableEvent(events[i] = OpenEvent(0xF4000001, ends[i], EVENT_MARK, 0));
    _card_info(0);
    _card_wait(0);
    card_write_test(0);
    _card_wait(0);
    for (int i = 0; i < 4; i++) TestEvent(events[i]);
    if (_card_load(0))
        for (int i = 0; ended < 0; i = (i + 1) % 4)
            if (TestEvent(events[i])) ended = i;
    for (int i = 0; i < 4; i++) CloseEvent(events[i]);
    return ended == 0;
}

#endif

/* How a program begins to use the first memory card. */
#ifndef MEMORY_CARD_H
#define MEMORY_CARD_H

#include "bios_calls.h"

/* A card that was put in since the last time says so until its test frame is written; then its directory is
 * read. */
static inline void greet_card(void) {
    InitCARD2(1);
    _bu_init();
    StartCARD2();
    const int done = OpenEvent(0xF4000001, 4, EVENT_MARK, 0);
    EnableEvent(done);
    _card_info(0);
    _card_wait(0);
    card_write_test(0);
    _card_wait(0);
    TestEvent(done);
    _card_load(0);
    WaitEvent(done);
    CloseEvent(done);
}

#endif

/* The best times, kept on the first memory card. */
#ifndef RECORDS_H
#define RECORDS_H

#include "course.h"

struct records {
    u32 saves;                                 /* how often this was written */
    u32 best_lap[COURSES], best_race[COURSES]; /* steps; 0 = none yet */
};
extern struct records records;

enum card_state { CARD_READY, CARD_MISSING, CARD_REFUSED };

enum card_state records_load(void); /* a card without records leaves them as they are */
enum card_state records_save(void);

#endif

// A card's newest image in memory that outlives the program. A save counts as soon as it stands here: what a
// killed program had not yet brought to the card's file is found by the next one.
#pragma once

#include "base/types.h"

#include <string>

struct JournalImage;
struct CardJournal {
    JournalImage* image = nullptr; // null: this system has no such memory
    std::string name;
    int lock = -1;
};

// `image` is what the card's file holds. True when the journal had something newer, which `image` then
// holds; that is for the same file only, as nobody has changed it since.
bool card_journal_open(CardJournal& journal, const std::string& card, u8* image);
void card_journal_store(CardJournal& journal, u32 frame, const u8* bytes);

// The file that is about to be the card's, or none while the old one is overwritten; and the one that now is.
void card_journal_expect(CardJournal& journal, const std::string& file);
void card_journal_confirm(CardJournal& journal, const std::string& file);

void card_journal_close(CardJournal& journal, bool needed); // no longer, when all is in the card's file

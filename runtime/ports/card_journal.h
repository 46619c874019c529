// A card's newest image in memory that outlives the program. A save counts as soon as it stands here: what a
// killed program had not yet brought to the card's file is found by the next one.
#pragma once

#include "base/types.h"

#include <string>

struct JournalImage;
struct CardJournal {
    JournalImage* image = nullptr;
    bool outlives = false; // else this system has no such memory, and it ends with the program
    bool in_use = false;   // by another program, whose card it is: the card's own disk may know no locks
    std::string kept;      // a killed program's card, now beside another one that has taken its place
    std::string name;
    int lock = -1;
};

bool card_journal_exists(const std::string& card); // a program that ends well leaves none

// `image` is what the card's file holds. True when the journal had something newer, which `image` then
// holds; that is for the same content only, as nobody has changed it since.
bool card_journal_open(CardJournal& journal, const std::string& card, u8* image);
void card_journal_store(CardJournal& journal, u32 frame, const u8* bytes);

// What is about to be the card's file, or to be written over it; and that it is there.
void card_journal_expect(CardJournal& journal, const u8* image);
void card_journal_confirm(CardJournal& journal);
// Whether a file's content comes from there, be it half of the old and half of the new.
bool card_journal_knows(const CardJournal& journal, const u8* image);

// All is in the card's file: nobody needs to find it any more.
void card_journal_forget(CardJournal& journal);
void card_journal_close(CardJournal& journal);

// Removes those of killed programs that hold nothing new: their cards may never be played with again.
void card_journals_tidy();

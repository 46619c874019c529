// How a memory card's image reaches its file: whole and at once, so that a killed program, a full disk or a
// power cut leaves every frame as it was before or after the save.
#pragma once

#include "ports/card_journal.h"

#include <mutex>

enum { CARD_BYTES = 131072 };

enum class CardFile { loaded, missing, unusable, in_use };

// A card's file is locked while a program plays with it: two that write their own image over the other's
// would lose saves. `lock` is the open file that holds the lock, -1 before there is one; saving moves it on
// to the new file.
void card_file_unlock(int& lock);

// `reason` says why the file can't be used; it is left untouched then. A file in use by another program is
// read, but must not be written.
CardFile card_file_read(const char* path, u8* image, int& lock, std::string& reason);

// Makes a file that must not exist yet.
bool card_file_create(const char* path, const u8* image, int& lock, std::string& reason);

// Puts the image beside the card, under the name in `kept`, unless it lies there already. False: it can't.
bool card_file_keep(const std::string& card, const u8* image, std::string& kept);

// A new file whose bytes are on their way to the disk. Until they are there, a power cut could leave it
// empty, so the card keeps its old one.
struct CardFlush {
    std::mutex mutex;
    int file = -1;
    std::string name, card;
};
// For a program that ends before: with the newest image, that file becomes the card's now. A shutdown brings
// its bytes to the disk, but kills who waits for them. False when there is no such file or it can't be done.
bool card_file_skip_flush(CardFlush& flush, CardJournal& journal, const u8* image);

// Puts the image in the file's place. It may still have to be pushed to the disk. A card that another program
// has put there meanwhile is kept beside it, under the name in `kept`.
bool card_file_replace(const std::string& path, const u8* image, int& lock, CardJournal& journal,
                       CardFlush& flush, std::string& kept, std::string& reason);
void card_file_push_to_disk(const std::string& path);

// For who is about to copy a card: brings to its file what a program had still to save when it ended. A card
// that is protected from writing gets that beside it, and later, when it can be written, still in its file;
// not if it `is_replaced` now. False: neither can be written.
bool card_file_settle(const std::string& path, bool is_replaced);

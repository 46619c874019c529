// The two memory cards behind the controller ports: 1024 frames of 128 bytes each, held in memory and
// mirrored in a file as soon as the guest has written any.
#pragma once

#include "base/types.h"

#include <string>

struct MemcardPaths {
    const char* card1; // null or empty: the standard file in the folder
    i32 card1_enabled;
    const char* card2;
    i32 card2_enabled;
};

// Loads both cards, or makes the files that don't exist yet. A card that can't be used stays absent; one that
// another program plays with can be read, but takes no save.
void memcard_open_files(const char* folder, const MemcardPaths* paths);
// What of that the player must know, a sentence or two for each card; empty when all is well.
const char* memcard_trouble();

// Each answers -1 (or 0 bytes) for a card or frame that isn't there.
i32 memcard_read_frame(u32 card, u32 frame, u8* out);
i32 memcard_write_frame(u32 card, u32 frame, const u8* in);
i32 memcard_present(u32 card);
i32 memcard_info(u32 card, const char** path, u16* first_bytes, i32* present, i32* dirty);
u32 memcard_copy_out(u32 card, u32 offset, u32 length, u8* out);

// After a jump in time the guest takes both cards for new ones and reads their directories again.
void memcard_forget_directory();

// Has a changed card written to its file. The second is for the program's end, and for any thread: it waits
// until each is on the disk, but not for one that doesn't answer.
void memcard_flush(u32 card);
void memcard_flush_all(u32 milliseconds = 700);
// Which card's last changes are in no file, where and why; empty when all is saved.
std::string memcard_unsaved();
// From now on the cards change in memory alone.
void memcard_keep_files();

// Told, by any thread, when a save could not reach its file, beside the line on standard error; that stays
// until null says that the card is safe again. Also told when another program had replaced the card.
void memcard_set_notice(void (*show)(const char* text, bool stays));

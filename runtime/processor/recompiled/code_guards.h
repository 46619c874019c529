// Whether compiled code may still run for a guest address: the memory bus reports every store into RAM, the
// dispatchers ask. A doubt is always answered "no", and the interpreter then runs the live code.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

enum { PAGE_WORDS = 64 }; // a page bitmap: one bit per 4 KB page of 8 MB

typedef struct GameCodeRange {
    u32 start, length;
} GameCodeRange;

// The generation changes whenever the bitmap does; every cache of decoded guest code is valid
// for one generation.
extern u32 code_page_dirty_bitmap[PAGE_WORDS];
extern u32 code_page_generation;

// Compiled game text lies in [text_image_lo, overlay_region_floor); start-up takes both from the executable.
extern u32 overlay_region_floor;
extern u32 text_image_lo;

// Part of every RAM store, before the bytes change: physical address, width 1, 2 or 4.
void code_guards_note_store(u32 physical, u32 width, u32 value);
void mark_code_pages_written(u32 start, u32 length);

int psx_kernel_function_blessed(u32 physical_entry);
int psx_ram_code_clean(u32 physical);
int psx_ram_code_dirty(u32 address);
int native_code_pristine(const GameCodeRange* ranges, u32 count);
int native_code_untouched(const GameCodeRange* ranges, u32 count); // and stays so for this generation

// All hooks that are switched on now. Functions with one for which the compiled game doesn't ask are
// interpreted.
enum { ASKS_AT_FUNCTION = 1, ASKS_AT_INSTRUCTION = 2 };
typedef struct GuestHook {
    u32 address; // physical
    u32 kind;
    u32 word; // the instruction that must stand there
} GuestHook;
void code_guards_note_hooks(const GuestHook* hooks, u32 count);

// The text of the game executable that is about to run; the caller keeps the bytes alive, and they may
// change. 0: it is not the one that was compiled in, and will be interpreted.
int set_text_image_guard(u32 start, u8* bytes, u32 size);
u32 text_functions_changed(void); // functions that it has otherwise than the one that was compiled in
int text_image_installed(void);
void text_image_refresh(u32 start, const u8* bytes, u32 length);

void kbless_reset(void); // the next question looks at the active BIOS image anew
void kbless_invalidate_range(u32 start, u32 length);
void code_pages_clear_game_range(void);
void forget_executed_pages(u32 first, u32 last); // which words ran, and where they were entered
void code_page_bitmap_load(const u32* words, u32 count);
void reset_code_guards(void);                   // part of the memory reset
void code_guards_before_restore(const u8* ram); // which will hold this
void reset_code_guards_after_restore(void);

// Pages that hold code of loaded native overlays, and how often each was written since.
void mark_native_code_pages(u32 start, u32 length);
u32 page_write_epoch_sum(u32 start, u32 length);
extern u32 code_write_generation; // changes with every store into them; never 0

typedef struct KblessStats {
    u32 functions, blessed, rejected;
    u64 blessed_answers, computations, resets;
    u32 patch_ranges;
    u64 patch_ranges_skipped;
} KblessStats;

typedef struct NativeMismatch {
    u32 start, length;
    u32 address; // of the first differing byte
    u32 ram_byte, pristine_byte;
} NativeMismatch;

void kbless_stats(KblessStats* out);
void text_image_mismatch(u64* count, NativeMismatch* last);
u32 code_page_dirty_word(u32 index);
u32 text_written_word(u32 index);
u32 text_diverged_word(u32 index);
u32 code_page_words_in_use(void);
u64 interp_fallback_count_get(void);
u32 text_divergence_count_get(void);

C_LINKAGE_END

// What generated modules and the machine core share: the state of the dispatch loops and of the running
// function, and the tables through which the compiled game is found by guest address.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"
#include "board/execution.h"
#include "processor/recompiled/code_guards.h"

C_LINKAGE_BEGIN

extern u64 dispatch_count;
extern i32 resume_latch; // a nested loop hands an unfinished pc down to the loop below it
extern u64 resume_latch_sets;
extern u64 resume_latch_clears;
extern u64 redispatch_count; // times the outermost loop took up such a pc

extern i32 generated_code_linked;

// Works out plain_timing and plain_stores anew.
void refresh_plain_timing(void);

// Counts the poll of a control transfer that comes `spent` cycles after the last one the clock knows, and
// finds out for how long the next ones need no more than that (quiet_limit). 0: there is something else to
// do, and nothing has happened yet.
enum { QUIET_POLLS = 16384 }; // then one has something to do anyway
int psx_quiet_poll(const CpuContext* ctx, u32 spent);

// At the end of each round of a loop that only looks, be it at devices: once two rounds have gone alike,
// all up to the next event pass at once. The loop also ends when register `counter`, if it has one, is
// what `until` is.
void pass_known_rounds(CpuContext* ctx, u32 loop, u32 counter, u32 until);

typedef void GeneratedFunction(CpuContext* ctx);

// What the functions of a game are to each other. They start at a label, at the top (0), or there where it is
// known that nothing unusual is going on; then the caller hands over the clock, polls that aren't counted
// yet, and how many entries have been traced. The answer is the guest's next pc; 0: resume_pc holds it, since
// something may have happened, or a load is still under way.
enum { STRAIGHT_START = 1 };
typedef u32 GeneratedCode(CpuContext* ctx, u32 start, u64 now, u32 polls, u64 traced);

// What the dispatch loop of a BIOS module finds by key, in ascending order.
typedef struct DispatchEntry {
    u32 key;
    u32 zero;
    GeneratedFunction* function;
} DispatchEntry;

// The shell's window: where the BIOS copies it in RAM, and its copy in the image.
typedef struct ShellWindow {
    u32 ram, bytes, rom_offset;
} ShellWindow;

// One guest address at which the compiled game can be entered.
typedef struct GameEntryRecord {
    u32 address;   // KSEG0
    u32 resume_pc; // 0 for the top of a function, the address itself for a label inside one
    u32 first_range;
    u32 range_count; // of game_code_ranges: what the function was compiled from
    GeneratedFunction* function;
} GameEntryRecord;

// The compiled game executable. All counts and bounds are the generator's.
typedef struct GameModule {
    const GameEntryRecord* entry_table; // by ascending address
    u32 entry_count;
    const GameCodeRange* code_ranges;
    u32 code_range_count;
    const u32* entry_index; // per guest word: record number + 1, 0 = no entry
    u32 index_words;
    u32 index_start;            // physical address of the first indexed word
    u32 code_start, code_end;   // physical 2 KB pages of the game's code
    const u32* range_checksums; // CRC-32 of the executable's bytes in each of code_ranges; null = any will do
    const u32* hook_sites; // physical address | kind of each hook that it asks for, then 0; null = of all
} GameModule;

extern const GameModule* game_module; // set before main by the module linked in; null = no game compiled in

int game_code_range_contains(u32 address);
const GameEntryRecord* game_entry_find(u32 address); // null = no entry at exactly this address
int game_entry_exact(u32 address);
int game_entry_pristine(u32 address);
int game_entry_run(CpuContext* ctx, const GameEntryRecord* entry); // 1 = ran it, 0 = its code has changed
int game_entry_call(CpuContext* ctx, u32 address);                 // 0 also when there is no such entry

C_LINKAGE_END

// Sees every call through the BIOS vectors: logs it, answers event functions natively when that fallback is
// on, and skips the start-up animation once.
#pragma once

#include "board/bios.h"

C_LINKAGE_BEGIN

enum BiosCallKind { BIOS_CALL_LOGGED, BIOS_CALL_NATIVE, BIOS_CALL_BOOT_SKIP };

typedef struct BiosCallRecord {
    u64 sequence;
    u64 first_cycle, last_cycle;
    u32 vector, function;
    u32 a0, a1, a2, a3;
    u32 ra, result;
    u32 repeats;
    u32 thread;
    u8 kind;
    u8 in_exception;
} BiosCallRecord;

int bios_call_hook(CpuContext* ctx, u32 physical);
typedef struct BiosTierPlan {
    u32 calls_native, shell_skipped;         // what will be
    u32 calls_unavailable, skip_unavailable; // what was asked for, and the image lacks the place for it
} BiosTierPlan;
BiosTierPlan bios_tier_plan(u32 native_calls, u32 keep_intro, u32 fast_boot, u32 has_deliver_event,
                            u32 has_shell_entry, u32 has_game);
int bios_call_hook_configure(int fallback_wanted, int skip_wanted);
void bios_call_hook_clear(void); // part of every activation
const char* bios_tier_name(void);
int bios_boot_skip_enabled(void);
int bios_boot_skip_pending(void); // from power-on to the game
u64 bios_call_log_count(void);
const BiosCallRecord* bios_call_log_record(u64 sequence);

C_LINKAGE_END

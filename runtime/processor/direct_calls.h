// Compiled functions mostly lead on to each other, the game's own and those of loaded code. What the
// dispatcher asks for each of them it asks here once for a row.
#pragma once

#include "board/guest_memory.h"
#include "processor/recompiled/generated_module.h"

C_LINKAGE_BEGIN

enum { DIRECT_WORDS = RAM_BYTES_MAX / 4 };

// By guest word, for KSEG0: functions that may be entered at once as long as direct_limit stands. Their code
// is what they were compiled from, and nobody traces them.
extern const GameEntryRecord* direct_entries[DIRECT_WORDS];
extern GeneratedFunction* direct_functions[DIRECT_WORDS]; // those of them that begin there

// A compiled function may call another one as a host function until call_limit. The host's stack is only a
// forecast: who comes back to another place than the caller's return address goes on down to the dispatcher,
// and so does everybody once the stack has grown this far.
extern char* call_stack_end;

void direct_entry_note(const GameEntryRecord* entry);
void direct_entry_note_loaded(u32 target, u32 resume_pc, GeneratedFunction* function);

// Runs functions from resume_pc on, until one leads to `stop` or to where the dispatcher has to look.
void lead_on(CpuContext* ctx, u32 stop);

C_LINKAGE_END

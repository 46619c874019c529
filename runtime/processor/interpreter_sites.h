// Places in the game's code that a wider picture or another view distance changes. Compiled code calls these
// at the places that the game's description names; the interpreter calls them at each instruction while
// interpreter_sites_on, so that both behave alike.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Before the instruction runs: bounds registers, and notes sprites whose packets are about to be filled.
void site_prepare(CpuContext* ctx, u32 pc, u32 word);

// Nonzero: the instruction was a user-interface anchor and is done (ADDU, OR, ADDI, ADDIU).
int site_anchor(CpuContext* ctx, u32 pc, u32 word);

// The final condition of a conditional branch whose plain condition is given.
int site_branch(CpuContext* ctx, u32 pc, u32 word, int condition);

// The result of an instruction that computes, or of MFC2; the plain one is given.
u32 site_result(CpuContext* ctx, u32 pc, u32 word, u32 plain);

u32 site_loaded_value(u32 pc, u32 word, u32 value); // LH, LHU, LW
u32 site_stored_value(u32 pc, u32 word, u32 value); // SH

C_LINKAGE_END

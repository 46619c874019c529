// Widescreen and draw-distance sites for interpreted code: compiled code has them built in, the interpreter
// asks here by pc. Nothing is asked while interpreter_sites_on is 0.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

extern i32 interpreter_sites_on;
void interpreter_sites_update(void); // due after every change of the site lists and their switches

// Before the instruction runs: bounds the register that a draw-distance site names.
void site_clamp_register(CpuContext* ctx, u32 pc, u32 word);

// Nonzero: the instruction was a user-interface anchor and is done (ADDU, OR, ADDI, ADDIU).
int site_anchor(CpuContext* ctx, u32 pc, u32 word);

// The final condition of a conditional branch whose plain condition is given.
int site_branch(CpuContext* ctx, u32 pc, u32 word, int condition);

// The result of SUB, SUBU, SLT, SLTU and the immediate forms, whose plain result is given.
u32 site_result(CpuContext* ctx, u32 pc, u32 word, u32 plain);

u32 site_loaded_value(u32 pc, u32 word, u32 value); // LH, LHU, LW
u32 site_stored_value(u32 pc, u32 word, u32 value); // SH

C_LINKAGE_END

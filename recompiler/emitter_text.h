// Pieces of C that both forms of an instruction use.
#pragma once

#include "mips.h"

std::string hex(u32 value);
std::string reg(u32 n);
extern u32* registers_in_variables; // while set, reg() names variables of the host and notes here which
std::string address(const Instruction& i);
std::string computed(const Instruction& i); // the value of an instruction that only computes
u32 destination(const Instruction& i);      // of such an instruction
std::string plain_condition(const Instruction& i);
u32 access_bytes(Op op);
bool may_wait(Op op); // for the multiplier or the geometry coprocessor
bool moves_from_coprocessor(Op op);
bool only_computes(const Instruction& i); // from registers and constants into a register

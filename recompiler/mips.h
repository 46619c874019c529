// The R3000's instructions with the console's two coprocessors: decoding, what each names and where it goes,
// and its text.
#pragma once

#include "base/types.h"

#include <string>

enum class Op : u8 {
    invalid,
    sll,
    srl,
    sra,
    sllv,
    srlv,
    srav,
    jr,
    jalr,
    syscall,
    break_,
    mfhi,
    mthi,
    mflo,
    mtlo,
    mult,
    multu,
    div,
    divu,
    add,
    addu,
    sub,
    subu,
    and_,
    or_,
    xor_,
    nor,
    slt,
    sltu,
    bltz,
    bgez,
    bltzal,
    bgezal,
    j,
    jal,
    beq,
    bne,
    blez,
    bgtz,
    addi,
    addiu,
    slti,
    sltiu,
    andi,
    ori,
    xori,
    lui,
    mfc0,
    mtc0,
    rfe,
    mfc2,
    cfc2,
    mtc2,
    ctc2,
    cop2,
    lb,
    lh,
    lwl,
    lw,
    lbu,
    lhu,
    lwr,
    sb,
    sh,
    swl,
    sw,
    swr,
    lwc2,
    swc2,
};

enum { REG_SP = 29, REG_RA = 31 };

struct Instruction {
    u32 word;
    Op op;

    u32 rs() const { return word >> 21 & 31; }
    u32 rt() const { return word >> 16 & 31; }
    u32 rd() const { return word >> 11 & 31; }
    u32 shift() const { return word >> 6 & 31; }
    u32 immediate() const { return word & 0xFFFF; }
    i32 offset() const { return (i16)word; }
    u32 code() const { return word >> 6 & 0xFFFFF; } // of SYSCALL and BREAK

    bool valid() const { return op != Op::invalid; }
    bool conditional_branch() const;
    bool jump_to_register() const { return op == Op::jr || op == Op::jalr; }
    bool transfers() const {
        return conditional_branch() || jump_to_register() || op == Op::j || op == Op::jal;
    }
    bool links() const;
    bool plain_store() const { return op == Op::sb || op == Op::sh || op == Op::sw; }
    bool always_taken() const; // a branch on a register and itself, or on zero
    bool load() const { return op >= Op::lb && op <= Op::lwr; } // into a general register
    bool store() const { return op >= Op::sb && op <= Op::swr; }
    // Of a branch, J or JAL at `pc`.
    u32 target(u32 pc) const;
    // Which registers the load-delay bookkeeping counts as named; of a load only its base.
    u32 named_registers() const;
    u32 registers_read() const;
    u32 registers_written() const; // general registers, loads included
};

Instruction decode(u32 word);
// As `objdump -M no-aliases` writes it.
std::string disassemble(u32 pc, u32 word);

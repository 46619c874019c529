/*
 * Turns 32-bit instruction words into an Op and tells which registers they touch, where they lead
 * and how they read as text. decode() goes by the main opcode to a table or to a decoder for one
 * group, and words that fit no known encoding become Op::invalid. The register queries and
 * disassemble() then switch on the Form that `rows` holds for the Op, so that table depends on the
 * order of the Op enumeration. Nothing here keeps state between calls.
 */
#include "mips.h"

#include <array>
#include <fmt/format.h>

namespace {

// What an instruction's text holds, and with it which fields it uses.
enum class Form : u8 {
    none,
    shift_constant, // rd, rt, shift
    shift_variable, // rd, rt, rs
    three,          // rd, rs, rt
    two,            // rs, rt
    source,         // rs
    link,           // rd, rs
    destination,    // rd
    code,
    jump,
    branch_two, // rs, rt, target
    branch_one, // rs, target
    immediate,  // rt, rs, signed
    bits,       // rt, rs, unsigned
    upper,      // rt, unsigned
    memory,     // rt, offset(rs)
    cop_move,   // rt, $rd
    cop_memory, // $rt, offset(rs)
    cop_command,
};

struct OpRow {
    const char* name;
    Form form;
};

// Indexed by the numeric value of Op, so an entry must stand at the position of its enumerator.
// The assertion below compares only the counts and would let two swapped rows pass.
constexpr OpRow rows[] = {
    {".word", Form::none},
    {"sll", Form::shift_constant},
    {"srl", Form::shift_constant},
    {"sra", Form::shift_constant},
    {"sllv", Form::shift_variable},
    {"srlv", Form::shift_variable},
    {"srav", Form::shift_variable},
    {"jr", Form::source},
    {"jalr", Form::link},
    {"syscall", Form::code},
    {"break", Form::code},
    {"mfhi", Form::destination},
    {"mthi", Form::source},
    {"mflo", Form::destination},
    {"mtlo", Form::source},
    {"mult", Form::two},
    {"multu", Form::two},
    {"div zero,", Form::two},
    {"divu zero,", Form::two},
    {"add", Form::three},
    {"addu", Form::three},
    {"sub", Form::three},
    {"subu", Form::three},
    {"and", Form::three},
    {"or", Form::three},
    {"xor", Form::three},
    {"nor", Form::three},
    {"slt", Form::three},
    {"sltu", Form::three},
    {"bltz", Form::branch_one},
    {"bgez", Form::branch_one},
    {"bltzal", Form::branch_one},
    {"bgezal", Form::branch_one},
    {"j", Form::jump},
    {"jal", Form::jump},
    {"beq", Form::branch_two},
    {"bne", Form::branch_two},
    {"blez", Form::branch_one},
    {"bgtz", Form::branch_one},
    {"addi", Form::immediate},
    {"addiu", Form::immediate},
    {"slti", Form::immediate},
    {"sltiu", Form::immediate},
    {"andi", Form::bits},
    {"ori", Form::bits},
    {"xori", Form::bits},
    {"lui", Form::upper},
    {"mfc0", Form::cop_move},
    {"mtc0", Form::cop_move},
    {"rfe", Form::none},
    {"mfc2", Form::cop_move},
    {"cfc2", Form::cop_move},
    {"mtc2", Form::cop_move},
    {"ctc2", Form::cop_move},
    {"c2", Form::cop_command},
    {"lb", Form::memory},
    {"lh", Form::memory},
    {"lwl", Form::memory},
    {"lw", Form::memory},
    {"lbu", Form::memory},
    {"lhu", Form::memory},
    {"lwr", Form::memory},
    {"sb", Form::memory},
    {"sh", Form::memory},
    {"swl", Form::memory},
    {"sw", Form::memory},
    {"swr", Form::memory},
    {"lwc2", Form::cop_memory},
    {"swc2", Form::cop_memory},
};
static_assert(std::size(rows) == (size_t)Op::swc2 + 1);

const OpRow& row(Op op) { return rows[(size_t)op]; }

using OpTable = std::array<Op, 64>;

// Indexed by the low six bits of a word whose main opcode is 0. Value initialisation fills the
// table with enumerator 0, Op::invalid, so function codes not assigned here decode as invalid.
constexpr OpTable special = [] {
    OpTable t{};
    t[0] = Op::sll, t[2] = Op::srl, t[3] = Op::sra, t[4] = Op::sllv, t[6] = Op::srlv, t[7] = Op::srav;
    t[8] = Op::jr, t[9] = Op::jalr, t[12] = Op::syscall, t[13] = Op::break_;
    t[16] = Op::mfhi, t[17] = Op::mthi, t[18] = Op::mflo, t[19] = Op::mtlo;
    t[24] = Op::mult, t[25] = Op::multu, t[26] = Op::div, t[27] = Op::divu;
    t[32] = Op::add, t[33] = Op::addu, t[34] = Op::sub, t[35] = Op::subu;
    t[36] = Op::and_, t[37] = Op::or_, t[38] = Op::xor_, t[39] = Op::nor, t[42] = Op::slt, t[43] = Op::sltu;
    return t;
}();

// Indexed by the top six bits. Entries 0, 1, 16 and 18 stay invalid because decode_op sends those
// opcodes to decoders of their own.
constexpr OpTable primary = [] {
    OpTable t{};
    t[2] = Op::j, t[3] = Op::jal, t[4] = Op::beq, t[5] = Op::bne, t[6] = Op::blez, t[7] = Op::bgtz;
    t[8] = Op::addi, t[9] = Op::addiu, t[10] = Op::slti, t[11] = Op::sltiu;
    t[12] = Op::andi, t[13] = Op::ori, t[14] = Op::xori, t[15] = Op::lui;
    t[32] = Op::lb, t[33] = Op::lh, t[34] = Op::lwl, t[35] = Op::lw, t[36] = Op::lbu, t[37] = Op::lhu,
    t[38] = Op::lwr;
    t[40] = Op::sb, t[41] = Op::sh, t[42] = Op::swl, t[43] = Op::sw, t[46] = Op::swr;
    t[50] = Op::lwc2, t[58] = Op::swc2;
    return t;
}();

// Fields that an instruction leaves unused must be zero: data read as code shows itself by them.
Op decode_special(u32 word) {
    const Op op = special[word & 63];
    const Instruction i{word, op};
    switch (row(op).form) {
    case Form::shift_constant: return i.rs() ? Op::invalid : op;
    case Form::shift_variable:
    case Form::three: return i.shift() ? Op::invalid : op;
    // The mask covers bits 6 to 15, the rd and shift fields. 0x0085001A passes as a division of a0
    // by a1, while 0x0085081A has rd = 1 and is invalid.
    case Form::two: return word & 0xFFC0 ? Op::invalid : op;
    case Form::source: return word & 0x1FFFC0 ? Op::invalid : op;
    case Form::link: return word & 0x1F07C0 ? Op::invalid : op;
    case Form::destination: return word & 0x3FF07C0 ? Op::invalid : op;
    // Reached by SYSCALL and BREAK, whose bits 6 to 25 are a free code, and by function codes that
    // the table gave as invalid.
    default: return op;
    }
}

Op decode_regimm(u32 word) {
    switch (word >> 16 & 31) {
    case 0: return Op::bltz;
    case 1: return Op::bgez;
    case 16: return Op::bltzal;
    case 17: return Op::bgezal;
    default: return Op::invalid;
    }
}

Op decode_cop0(u32 word) {
    // Must come first: the low 11 bits of this word are not zero, so the next test would reject
    // it.
    if (word == 0x42000010) return Op::rfe;
    if (word & 0x7FF) return Op::invalid;
    const u32 move = word >> 21 & 31;
    return move == 0 ? Op::mfc0 : move == 4 ? Op::mtc0 : Op::invalid;
}

Op decode_cop2(u32 word) {
    const u32 move = word >> 21 & 31;
    // With bit 25 set the low 25 bits belong to the command, so this has to precede the zero test,
    // which holds for the moves alone.
    if (move >= 16) return Op::cop2;
    if (word & 0x7FF) return Op::invalid;
    switch (move) {
    case 0: return Op::mfc2;
    case 2: return Op::cfc2;
    case 4: return Op::mtc2;
    case 6: return Op::ctc2;
    default: return Op::invalid;
    }
}

Op decode_op(u32 word) {
    switch (word >> 26) {
    case 0: return decode_special(word);
    case 1: return decode_regimm(word);
    // These two branches compare rs with zero and leave rt unused, so a nonzero rt makes the word
    // invalid. LUI is tested the same way for rs.
    case 6:
    case 7: return word >> 16 & 31 ? Op::invalid : primary[word >> 26];
    case 15: return word >> 21 & 31 ? Op::invalid : Op::lui;
    case 16: return decode_cop0(word);
    case 18: return decode_cop2(word);
    default: return primary[word >> 26];
    }
}

constexpr u32 bit(u32 reg) { return reg ? 1u << reg : 0; }

constexpr const char* register_names[32] = {
    "zero", "at", "v0", "v1", "a0", "a1", "a2", "a3", "t0", "t1", "t2", "t3", "t4", "t5", "t6", "t7",
    "s0",   "s1", "s2", "s3", "s4", "s5", "s6", "s7", "t8", "t9", "k0", "k1", "gp", "sp", "s8", "ra"};

} // namespace

Instruction decode(u32 word) { return {word, decode_op(word)}; }

bool Instruction::conditional_branch() const {
    // Rests on two unbroken runs in Op, bltz to bgezal and beq to bgtz. An enumerator put inside
    // either would count as a conditional branch.
    return (op >= Op::bltz && op <= Op::bgezal) || (op >= Op::beq && op <= Op::bgtz);
}

bool Instruction::links() const {
    return op == Op::jal || op == Op::jalr || op == Op::bltzal || op == Op::bgezal;
}

bool Instruction::always_taken() const {
    if (op == Op::beq) return rs() == rt();
    // Zero satisfies both >= 0 and <= 0. BLTZ and BGTZ on register zero are never taken, so they
    // are absent.
    return rs() == 0 && (op == Op::bgez || op == Op::bgezal || op == Op::blez);
}

u32 Instruction::target(u32 pc) const {
    // A jump keeps the top four bits of the delay slot's address and replaces the rest. At pc
    // 0x80010000 the word 0x0C005000 has the field 0x5000, which becomes 0x14000 and gives
    // 0x80014000.
    if (op == Op::j || op == Op::jal) return ((pc + 4) & 0xF0000000) | (word & 0x3FFFFFF) << 2;
    // The offset counts words from the delay slot, and the cast lets a negative one wrap. At pc
    // 0x80010008 an offset of -1 gives 0x8001000C + 0xFFFFFFFC = 0x80010008, the branch itself.
    return pc + 4 + ((u32)offset() << 2);
}

// Not the union of the two masks below: a load's destination is left out, and the coprocessor
// forms reach the default and name nothing, though registers_read counts the base of LWC2 and
// SWC2.
u32 Instruction::named_registers() const {
    const u32 s = bit(rs()), t = bit(rt()), d = bit(rd());
    const u32 link = op == Op::jal || op == Op::bltzal || op == Op::bgezal ? bit(REG_RA) : 0;
    switch (row(op).form) {
    case Form::shift_constant: return t | d;
    case Form::shift_variable:
    case Form::three: return s | t | d;
    case Form::two:
    case Form::branch_two:
    case Form::immediate:
    case Form::bits: return s | t;
    case Form::source: return s;
    case Form::link: return s | d;
    case Form::destination: return d;
    case Form::branch_one:
    case Form::jump: return (row(op).form == Form::jump ? 0 : s) | link;
    case Form::upper: return t;
    case Form::memory: return store() ? s | t : s;
    default: return 0;
    }
}

// HI, LO and the coprocessors' registers have no bit in the mask, so MULT or LWC2 yields 0.
u32 Instruction::registers_written() const {
    u32 written = 0;
    switch (row(op).form) {
    case Form::shift_constant:
    case Form::shift_variable:
    case Form::three:
    case Form::link:
    case Form::destination: written = 1u << rd(); break;
    case Form::immediate:
    case Form::bits:
    case Form::upper: written = 1u << rt(); break;
    case Form::memory: written = load() ? 1u << rt() : 0; break;
    case Form::cop_move: written = op == Op::mfc0 || op == Op::mfc2 || op == Op::cfc2 ? 1u << rt() : 0; break;
    default: break;
    }
    // JALR already has its rd from Form::link; the other three write ra, which no field of theirs
    // names.
    if (links() && op != Op::jalr) written |= 1u << REG_RA;
    return written & ~1u;
}

u32 Instruction::registers_read() const {
    const u32 s = 1u << rs(), t = 1u << rt();
    u32 read = 0;
    switch (row(op).form) {
    case Form::shift_constant: read = t; break;
    case Form::shift_variable:
    case Form::three:
    case Form::two:
    case Form::branch_two: read = s | t; break;
    case Form::source:
    case Form::link:
    case Form::branch_one:
    case Form::immediate:
    case Form::bits: read = s; break;
    // LWL and LWR replace only part of rt, so its old value is an input, as it is for a store.
    case Form::memory: read = store() || op == Op::lwl || op == Op::lwr ? s | t : s; break;
    case Form::cop_move: read = op == Op::mtc0 || op == Op::mtc2 || op == Op::ctc2 ? t : 0; break;
    case Form::cop_memory: read = s; break;
    default: break;
    }
    return read & ~1u;
}

std::string disassemble(u32 pc, u32 word) {
    const Instruction i = decode(word);
    const char* const s = register_names[i.rs()];
    const char* const t = register_names[i.rt()];
    const char* const d = register_names[i.rd()];
    const std::string name = row(i.op).name;
    switch (row(i.op).form) {
    // Two ops have this form: RFE prints its name, an invalid word its raw value as data.
    case Form::none: return i.valid() ? name : fmt::format(".word 0x{:x}", word);
    case Form::shift_constant: return fmt::format("{} {},{},0x{:x}", name, d, t, i.shift());
    case Form::shift_variable: return fmt::format("{} {},{},{}", name, d, t, s);
    case Form::three: return fmt::format("{} {},{},{}", name, d, s, t);
    // The names of DIV and DIVU already end in a comma, so no space follows: `div zero,a0,a1`
    // against `mult a0,a1`.
    case Form::two: return fmt::format("{}{}{},{}", name, name.back() == ',' ? "" : " ", s, t);
    case Form::source: return fmt::format("{} {}", name, s);
    case Form::link:
        return i.rd() == REG_RA ? fmt::format("{} {}", name, s) : fmt::format("{} {},{}", name, d, s);
    case Form::destination: return fmt::format("{} {}", name, d);
    case Form::code:
        if (i.code() == 0) return name;
        if (i.op == Op::syscall) return fmt::format("{} 0x{:x}", name, i.code());
        // BREAK's 20-bit code prints as two halves of ten bits, the lower one only if it is
        // nonzero. Word 0x0007000D has the code 0x1C00 and becomes `break 0x7`.
        return i.code() & 0x3FF ? fmt::format("{} 0x{:x},0x{:x}", name, i.code() >> 10, i.code() & 0x3FF)
                                : fmt::format("{} 0x{:x}", name, i.code() >> 10);
    case Form::jump: return fmt::format("{} 0x{:x}", name, i.target(pc));
    case Form::branch_two: return fmt::format("{} {},{},0x{:x}", name, s, t, i.target(pc));
    case Form::branch_one: return fmt::format("{} {},0x{:x}", name, s, i.target(pc));
    case Form::immediate: return fmt::format("{} {},{},{}", name, t, s, i.offset());
    case Form::bits: return fmt::format("{} {},{},0x{:x}", name, t, s, i.immediate());
    case Form::upper: return fmt::format("{} {},0x{:x}", name, t, i.immediate());
    case Form::memory: return fmt::format("{} {},{}({})", name, t, i.offset(), s);
    case Form::cop_move: return fmt::format("{} {},${}", name, t, i.rd());
    case Form::cop_memory: return fmt::format("{} ${},{}({})", name, i.rt(), i.offset(), s);
    case Form::cop_command: return fmt::format("{} 0x{:x}", name, word & 0x1FFFFFF);
    }
    return {};
}

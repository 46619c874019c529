#include "emitter_text.h"

#include <fmt/format.h>

std::string hex(u32 value) { return value < 10 ? fmt::format("{}", value) : fmt::format("0x{:X}", value); }

u32* registers_in_variables;

std::string reg(u32 n) {
    if (n == 0) return "0u";
    if (!registers_in_variables) return fmt::format("R({})", n);
    *registers_in_variables |= 1u << n;
    return fmt::format("r{}", n);
}

std::string address(const Instruction& i) {
    if (i.rs() == 0) return hex((u32)i.offset());
    return i.offset() ? fmt::format("{} + {}", reg(i.rs()), hex((u32)i.offset())) : reg(i.rs());
}

u32 access_bytes(Op op) {
    switch (op) {
    case Op::lw:
    case Op::sw: return 4;
    case Op::lh:
    case Op::lhu:
    case Op::sh: return 2;
    default: return 1;
    }
}

std::string computed(const Instruction& i) {
    const std::string s = reg(i.rs()), t = reg(i.rt());
    const u32 immediate = i.immediate(), extended = (u32)i.offset();
    switch (i.op) {
    case Op::sll: return i.shift() ? fmt::format("{} << {}", t, i.shift()) : t;
    case Op::srl: return fmt::format("{} >> {}", t, i.shift());
    case Op::sra: return fmt::format("(u32)((i32){} >> {})", t, i.shift());
    case Op::sllv: return fmt::format("{} << ({} & 31)", t, s);
    case Op::srlv: return fmt::format("{} >> ({} & 31)", t, s);
    case Op::srav: return fmt::format("(u32)((i32){} >> ({} & 31))", t, s);
    case Op::add:
    case Op::addu: return i.rt() == 0 ? s : i.rs() == 0 ? t : fmt::format("{} + {}", s, t);
    case Op::sub:
    case Op::subu: return fmt::format("{} - {}", s, t);
    case Op::and_: return fmt::format("{} & {}", s, t);
    case Op::or_: return i.rt() == 0 ? s : i.rs() == 0 ? t : fmt::format("{} | {}", s, t);
    case Op::xor_: return fmt::format("{} ^ {}", s, t);
    case Op::nor: return fmt::format("~({} | {})", s, t);
    case Op::slt: return i.rs() != i.rt() ? fmt::format("(i32){} < (i32){}", s, t) : "0u";
    case Op::sltu: // nothing is less than zero or than itself
        return i.rt() && i.rs() != i.rt() ? fmt::format("{} < {}", s, t) : "0u";
    case Op::addi:
    case Op::addiu:
        return i.rs() == 0 ? hex(extended) : extended ? fmt::format("{} + {}", s, hex(extended)) : s;
    case Op::slti: return fmt::format("(i32){} < {}", s, i.offset());
    case Op::sltiu: return extended ? fmt::format("{} < {}u", s, hex(extended)) : "0u";
    case Op::andi: return fmt::format("{} & {}", s, hex(immediate));
    case Op::ori: return i.rs() == 0 ? hex(immediate) : fmt::format("{} | {}", s, hex(immediate));
    case Op::xori: return fmt::format("{} ^ {}", s, hex(immediate));
    case Op::lui: return hex(immediate << 16);
    default: return {};
    }
}

bool may_wait(Op op) { return op == Op::mfhi || op == Op::mflo || op == Op::mfc2 || op == Op::cfc2; }
bool moves_from_coprocessor(Op op) { return op == Op::mfc0 || op == Op::mfc2 || op == Op::cfc2; }

bool only_computes(const Instruction& i) {
    return i.valid() && !i.transfers() &&
           ((i.op >= Op::sll && i.op <= Op::srav) || (i.op >= Op::add && i.op <= Op::sltu) ||
            (i.op >= Op::addi && i.op <= Op::lui));
}

u32 destination(const Instruction& i) { return i.word >> 26 ? i.rt() : i.rd(); }

std::string plain_condition(const Instruction& i) {
    const std::string s = reg(i.rs()), t = reg(i.rt());
    switch (i.op) {
    case Op::beq: return i.rs() == i.rt() ? "1" : fmt::format("{} == {}", s, t);
    case Op::bne: return i.rs() == i.rt() ? "0" : fmt::format("{} != {}", s, t);
    case Op::blez: return fmt::format("(i32){} <= 0", s);
    case Op::bgtz: return fmt::format("(i32){} > 0", s);
    case Op::bltz:
    case Op::bltzal: return fmt::format("(i32){} < 0", s);
    default: return fmt::format("(i32){} >= 0", s);
    }
}

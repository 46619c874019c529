// Works backwards from an addition through the code before it: was one operand divided from the screen's
// width, and which constants went into the other?
#include "processor/anchor_scan.h"

#include "board/game_addresses.h"

#include <algorithm>
#include <cstdlib>

enum { RECIPROCAL_OF_5 = 0x66666667, LINK = 31 };

namespace {

struct Instruction {
    u32 word;
    u32 opcode() const { return word >> 26; }
    u32 function() const { return opcode() ? 64 : word & 63; } // 64: no SPECIAL instruction
    u32 rs() const { return word >> 21 & 31; }
    u32 rt() const { return word >> 16 & 31; }
    u32 rd() const { return word >> 11 & 31; }
    i32 immediate() const { return (i16)word; }

    bool is_call() const { return opcode() == 3 || function() == 9; }
    bool moves_control() const { return (opcode() && opcode() < 8) || function() == 8 || function() == 9; }
    bool is_addiu() const { return opcode() == 8 || opcode() == 9; }
    bool is_sum() const { return function() >= 0x20 && function() <= 0x23; } // ADD, ADDU, SUB, SUBU
    bool is_shift() const { return word && function() <= 3 && function() != 1; }
    bool is_load() const { return opcode() >> 3 == 4; }
    // Register written; 0 = none.
    u32 target() const {
        if (!opcode())
            return function() == 8 || (function() >= 0x10 && function() < 0x20 && function() & 1) ? 0 : rd();
        return opcode() >> 3 == 1 || is_load() ? rt() : 0;
    }
    // The register that this copies; 0 = no copy.
    u32 copied() const {
        if (!is_sum() && function() != 0x25) return 0;
        return rt() == 0 ? rs() : rs() == 0 && function() != 0x22 && function() != 0x23 ? rt() : 0;
    }
};

// A called function may change every register that it need not save.
bool lost_in_call(u32 reg) { return !((reg >= 16 && reg <= 23) || (reg >= 28 && reg <= 30)); }

// The last instruction before `position` that wrote the register; -1 = not in the window.
int writer_of(const CodeWindow& window, int position, u32 reg) {
    for (int i = position - 1; i >= 0; i--) {
        const Instruction in{window.words[i]};
        if (in.target() == reg) return i;
        // The delay slot of a call still runs before it.
        if (in.is_call() && i + 1 < position && lost_in_call(reg)) return -1;
    }
    return -1;
}

// The constant in a register, followed back through LUI, ORI, ADDIU and copies.
bool ws_anchor_reg_value(const CodeWindow& window, int position, u32 reg, int depth, u32* value) {
    *value = 0;
    if (reg == 0) return true;
    const int i = depth ? writer_of(window, position, reg) : -1;
    if (i < 0) return false;
    const Instruction in{window.words[i]};
    if (in.opcode() == 15) {
        *value = in.word << 16;
        return true;
    }
    const bool sum = in.is_addiu(), bits = in.opcode() == 13;
    const u32 source = sum || bits ? in.rs() : in.copied();
    if (!(sum || bits || source) || !ws_anchor_reg_value(window, i, source, depth - 1, value)) return false;
    if (sum) *value += in.immediate();
    if (bits) *value |= in.word & 0xFFFF;
    return true;
}

// Whether a register was computed from the screen's width.
bool ws_anchor_width_source(const CodeWindow& window, int position, u32 reg, int depth) {
    const int i = depth && reg ? writer_of(window, position, reg) : -1;
    if (i < 0) return false;
    const Instruction in{window.words[i]};
    if (in.opcode() == 33 || in.opcode() == 37) {
        u32 base;
        return ws_anchor_reg_value(window, i, in.rs(), 4, &base) && base + in.immediate() == GAME_CAMERA_X;
    }
    if (in.is_addiu()) return ws_anchor_width_source(window, i, in.rs(), depth - 1);
    if (in.is_shift()) return ws_anchor_width_source(window, i, in.rt(), depth - 1);
    return (in.is_sum() || in.copied()) && (ws_anchor_width_source(window, i, in.rs(), depth - 1) ||
                                            ws_anchor_width_source(window, i, in.rt(), depth - 1));
}

bool divides_width(const CodeWindow& window, int i) {
    const Instruction in{window.words[i]};
    if (in.function() != 0x18 || in.rs() == in.rt()) return false;
    for (const auto& [constant, width] : {std::pair{in.rs(), in.rt()}, std::pair{in.rt(), in.rs()}}) {
        u32 value;
        if (ws_anchor_reg_value(window, i, constant, 4, &value) && value == RECIPROCAL_OF_5)
            return ws_anchor_width_source(window, i, width, 8);
    }
    return false;
}

// The register with the quotient, and the instruction behind its shift.
struct Quotient {
    u32 reg;
    int next;
};

Quotient find_quotient(const CodeWindow& window, int multiplication) {
    const int end = std::min<int>(multiplication + 17, window.count);
    u32 high = 0;
    for (int i = multiplication + 1; i < end; i++) {
        const Instruction in{window.words[i]};
        if (in.moves_control()) break;
        if (in.function() == 0x10)
            high = in.rd();
        else if (high && in.function() == 3 && in.rt() == high && (in.word >> 6 & 31) == 5)
            return {in.rd(), i + 1};
    }
    return {0, 0};
}

// The two instructions that add different margins to the quotient or to what was computed from it.
Anchor anchor_behind(const CodeWindow& window, Quotient quotient) {
    u32 carriers = 1u << quotient.reg;
    int place[2], margin[2], found = 0;
    int end = std::min<int>(quotient.next + 8, window.count);
    for (int i = quotient.next; i < end && found < 2; i++) {
        const Instruction in{window.words[i]};
        if (in.moves_control()) end = std::min(end, i + 2); // its delay slot still counts
        const bool from_rs = carriers >> in.rs() & 1, from_rt = carriers >> in.rt() & 1;
        if (in.is_addiu() && from_rs && !(found && margin[0] == in.immediate())) {
            place[found] = i;
            margin[found++] = in.immediate();
        } else if ((in.copied() || in.is_sum()) && (from_rs || from_rt)) {
            carriers |= 1u << in.rd();
        }
    }
    if (found < 2) return {};
    for (int i = 0; i < 2; i++)
        if (place[i] == (int)window.position)
            return {margin[i] > margin[1 - i] ? 2u : 1u, (i16)std::abs(margin[0] - margin[1])};
    return {};
}

} // namespace

Anchor find_anchor(const CodeWindow& window) {
    for (u32 i = 0; i < window.count; i++) {
        if (!divides_width(window, i)) continue;
        const Quotient quotient = find_quotient(window, i);
        if (!quotient.reg) continue;
        if (const Anchor anchor = anchor_behind(window, quotient); anchor.kind) return anchor;
    }
    return {};
}

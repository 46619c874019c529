// [[draw_distance.clamp]]: instructions that read a distance, with the register and the largest value
// it may hold.
#include "config/game_sections.h"

// Whether `word` is an ALU instruction that reads `reg`.
static bool reads_register(u32 word, u32 reg) {
    // Splits a MIPS instruction word into its fields. For 0x2C620800 the opcode is 11 (SLTIU), rs
    // is 3 and rt is 2, so it reads register 3 but not register 2.
    u32 opcode = word >> 26, rs = word >> 21 & 31, rt = word >> 16 & 31, funct = word & 63;
    // In these forms rt is the destination, so only rs counts as read. LUI, opcode 15, reads no
    // register and is left out.
    if (opcode >= 8 && opcode <= 14) return rs == reg; // ADDI to XORI
    if (opcode != 0) return false;
    // Shifts by a constant take their operand from rt.
    if (funct == 0 || funct == 2 || funct == 3) return rt == reg;                    // SLL, SRL, SRA
    bool two_registers = funct == 4 || funct == 6 || funct == 7 ||                   // SLLV, SRLV, SRAV
                         (funct >= 32 && funct <= 39) || funct == 42 || funct == 43; // ADD to NOR, SLT, SLTU
    return two_registers && (rs == reg || rt == reg);
}

void read_draw_distance(GameConfig& config, const toml::value& document) {
    constexpr const char* section = "draw_distance.clamp";
    const toml::value* table = find_key(document, "draw_distance");
    if (!table) return;
    SeenAddresses seen;
    for (const toml::value& entry : find_entries(*table, "clamp")) {
        u32 address = read_hex(entry, "address", section);
        u32 expected = read_hex(entry, "expected", section);
        // Both numbers are read with 64 bits, so the checks below see them before they are
        // narrowed.
        i64 reg = toml::find<i64>(entry, "reg");
        i64 max = toml::find<i64>(entry, "max");
        if (address & 3)
            refuse_in(config, "draw-distance clamp address 0x{:08X} is not instruction-aligned", address);
        if (!seen.add(address)) refuse_in(config, "duplicate draw-distance clamp address 0x{:08X}", address);
        // Register 0 always holds zero, so there is nothing to clamp.
        if (!in_range(reg, 1, 31))
            refuse_in(config, "draw-distance clamp at 0x{:08X}: reg must be 1..31", address);
        // True when the value changes in 32 bits: 2147483648 would become -2147483648. Negative
        // limits in range pass.
        if (max != (i32)max)
            refuse_in(config, "draw-distance clamp at 0x{:08X}: max is not a signed 32-bit value", address);
        if (!reads_register(expected, (u32)reg))
            refuse_in(
                config,
                "draw-distance clamp at 0x{:08X}: expected 0x{:08X} must be an ALU instruction that reads reg {}",
                address, expected, reg);
        config.draw_distance_clamps.push_back({address, expected, (i32)reg, (i32)max});
    }
}

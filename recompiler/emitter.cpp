#include "emitter.h"

#include "emitter_text.h"
#include "mods/game_hook_sites.h"

#include <fmt/format.h>

std::string Emitter::function_name(u32 entry) const {
    return fixed_name.empty() ? fmt::format("func_{:08X}", code.image_address(entry)) : fixed_name;
}

std::string Emitter::code_name(u32 entry) const {
    return fmt::format("code_{:08X}", code.image_address(entry));
}

// The game's functions leave the count of running ones to those who call them.
std::string Emitter::exit_text() const {
    return game() ? return_text() : "exit_function(); " + return_text();
}

void Emitter::line(const std::string& text) { out += "    " + text + "\n"; }

std::string Emitter::function(const Function& function) {
    current = &function;
    const std::string name = function_name(function.entry), inner = code_name(function.entry);
    out = options.host_calls
              ? fmt::format("u32 {}(CpuContext* ctx, u32 start, u64 now, u32 polls, u64 traced) {{\n", inner)
              : fmt::format("void {}(CpuContext* ctx) {{\n", name);
    if (options.straight_code) line(options.host_calls ? "STRAIGHT_PLACES" : "STRAIGHT_CODE");
    const std::string key = fmt::format("0x{:08X}", code.key(function.entry));
    if (options.host_calls && begins_straight(function.entry))
        line(fmt::format("if (start == STRAIGHT_START) {{ current_function_pc = {}; goto F_{:08X}; }}", key,
                         function.entry));
    if (game()) {
        resume_switch();
        line(fmt::format("current_function_pc = {};", key));
        function_hook(function.entry);
    } else {
        line(fmt::format("enter_function({});", key));
        resume_switch();
    }
    body();
    out += "}\n\n";
    if (options.host_calls)
        out += fmt::format("void {}(CpuContext* ctx) {{ run_code(ctx, {}); }}\n\n", name, inner);
    return std::move(out);
}

std::string Emitter::hooked_entry(const Function& function, u32 entry) {
    out = fmt::format("void {}(CpuContext* ctx) {{\n", function_name(entry));
    line(fmt::format("if (mod_dispatch_function_hook(ctx, 0x{:08X})) return;", entry));
    line(fmt::format("ctx->resume_pc = 0x{:08X};", entry));
    line(fmt::format("{}(ctx);", function_name(function.entry)));
    out += "}\n\n";
    return std::move(out);
}

void Emitter::body() {
    general_entries.clear();
    bool falls_here = true;
    for (u32 pc = current->entry; pc < current->end; pc += 4) {
        if (!found.code.count(pc)) {
            if (falls_here) run_into(pc);
            falls_here = false;
            continue;
        }
        const bool label = current->has_label(pc);
        if (label) out += fmt::format("L_{:08X}:\n", pc);
        if ((label || pc == current->entry) && begins_straight(pc)) straight_stretch(pc);
        if (general_entries.count(pc)) out += fmt::format("G_{:08X}: MAYBE_UNUSED;\n", pc);
        const Instruction i = decode(code.word(pc));
        patch_guard(pc);
        if (options.form == CodeForm::game && (label || pc == current->entry)) block_gate(pc);
        fetch(pc);
        if (i.transfers()) {
            transfer(i, pc);
            falls_here = false;
        } else {
            instruction(i, pc, false);
            falls_here = i.op != Op::break_;
        }
    }
    if (falls_here) run_into(current->end);
}

void Emitter::resume_switch() {
    if (current->labels.empty() && !overlay()) {
        line(options.host_calls ? "(void)start, (void)now, (void)polls, (void)traced;"
                                : "ctx->resume_pc = 0;");
        return;
    }
    line(options.host_calls ? "if (start) switch (start) {" : "switch (take_resume_pc(ctx)) {");
    for (const u32 label : current->labels)
        line(fmt::format("case 0x{:08X}: goto L_{:08X};", code.image_address(label), label));
    if (overlay()) {
        line("case 0:");
        if (!current->has_label(current->entry)) line(fmt::format("case 0x{:08X}:", current->entry));
        line("    break;");
        line("default: give_up(); " + return_text());
    }
    line("}");
}

void Emitter::function_hook(u32 entry) {
    if (!has_function_hook(entry)) return;
    line(fmt::format("if (mod_dispatch_function_hook(ctx, 0x{:08X})) {{ {} }}", entry, exit_text()));
}

void Emitter::block_gate(u32 pc) {
    line(fmt::format(
        "if (UNLIKELY(precise_slice_enabled) && psx_precise_slice(ctx, 0x{:08X}, {}, {})) {{ {} }}", pc,
        block_cycles(pc), (int)options.always_precise.count(physical(pc)), exit_text()));
}

// At most: with loads from the slowest device, waits for results, and every line fetched anew.
u32 Emitter::block_cycles(u32 pc) const {
    constexpr u32 line_fetch = 7, slowest_load = 40, longest_division = 37, longest_gte_command = 44;
    u32 cycles = line_fetch;
    for (u32 at = pc; at < current->end && found.code.count(at); at += 4) {
        if (at != pc && current->has_label(at)) break;
        const Instruction i = decode(code.word(at));
        cycles += at % cache_line ? 1 : 1 + line_fetch;
        if (i.load()) cycles += slowest_load;
        if (i.op == Op::mfhi || i.op == Op::mflo) cycles += longest_division;
        if (i.word >> 26 == 0x12) cycles += longest_gte_command;
        if (i.transfers()) return cycles + 1 + slowest_load;
    }
    return cycles;
}

void Emitter::patch_guard(u32 pc) {
    const AddressRange* const range = code.patch_at(pc);
    if (!range) return;
    std::string words;
    for (u32 at = range->start; at < range->end; at += 4)
        words += fmt::format("{}0x{:08X}", words.empty() ? "" : ", ", code.word(at));
    line("{");
    line(fmt::format("    static const u32 words[] = {{{}}};", words));
    line(fmt::format("    if (!code_unchanged(ctx, {}, words, {})) {{", hex(range->start),
                     (range->end - range->start) / 4));
    line(fmt::format("        {}(ctx, {});", leave_name(), hex(pc)));
    line("        " + return_text());
    line("    }");
    line("}");
}

// An uncached word is fetched every time it runs, a cached one with its line.
void Emitter::fetch(u32 pc) {
    const bool cached = pc < 0xA0000000;
    if (!cached || pc % cache_line == 0 || pc == current->entry || current->has_label(pc))
        line(fmt::format("psx_icache_fetch(ctx, 0x{:08X});", pc));
}

std::string Emitter::load(const Instruction& i, u32) const {
    const std::string mask = hex(i.named_registers());
    const std::string arguments = fmt::format("ctx, {}, {}, {}", address(i), i.rt(), mask);
    const std::string merging = fmt::format("ctx, {}, {}, {}, {}", address(i), reg(i.rt()), i.rt(), mask);
    switch (i.op) {
    case Op::lb: return fmt::format("(u32)(i8)psx_read8_delayed({})", arguments);
    case Op::lbu: return fmt::format("psx_read8_delayed({})", arguments);
    case Op::lh: return fmt::format("(u32)(i16)load_half_delayed({})", arguments);
    case Op::lhu: return fmt::format("load_half_delayed({})", arguments);
    case Op::lw: return fmt::format("load_word_delayed({})", arguments);
    case Op::lwl: return fmt::format("load_word_left({})", merging);
    default: return fmt::format("load_word_right({})", merging);
    }
}

std::string Emitter::trap(const Instruction& i, u32 pc) const {
    if (game()) return {};
    if (i.op == Op::add || i.op == Op::addi)
        return fmt::format("check_sum(ctx, {}, {}, 0x{:08X}); ", reg(i.rs()),
                           i.op == Op::add ? reg(i.rt()) : hex((u32)i.offset()), pc);
    const u32 bytes = access_bytes(i.op);
    return bytes > 1 ? fmt::format("check_address(ctx, {}, {}, 0x{:08X}); ", address(i), bytes, pc) : "";
}

// A description may name sites; those of the game itself are known wherever its instructions stand.
bool Emitter::has_function_hook(u32 entry) const {
    return options.function_hooks.count(physical(entry)) || (game() && is_game_hook_site(entry, 0));
}

bool Emitter::has_instruction_hook(const Instruction& i, u32 pc) const {
    return options.instruction_hooks.count(physical(pc)) ||
           (game() && i.word && is_game_hook_site(pc, i.word));
}

std::string Emitter::calls_before(const Instruction& i, u32 pc) const {
    std::string text;
    if (has_instruction_hook(i, pc))
        text = fmt::format("mod_dispatch_instruction_hook(ctx, 0x{:08X}, 0x{:08X}); ", pc, i.word);
    if (options.prepared_sites.count(physical(pc)))
        text += fmt::format("site_prepare(ctx, 0x{:08X}, 0x{:08X}); ", pc, i.word);
    return text;
}

// Widescreen may want another result than the game's own; the lists say at run time which.
std::string Emitter::site_value(const Instruction& i, u32 pc, const std::string& plain) const {
    if (!options.widescreen_sites.count(physical(pc))) return plain;
    if (i.load()) return fmt::format("site_loaded_value(0x{:08X}, 0x{:08X}, {})", pc, i.word, plain);
    return fmt::format("site_result(ctx, 0x{:08X}, 0x{:08X}, {})", pc, i.word, plain);
}

std::string Emitter::condition(const Instruction& i, u32 pc) const {
    if (!options.widescreen_sites.count(physical(pc))) return plain_condition(i);
    return fmt::format("site_branch(ctx, 0x{:08X}, 0x{:08X}, {})", pc, i.word, plain_condition(i));
}

std::string Emitter::stored_value(const Instruction& i, u32 pc) const {
    const std::string plain = reg(i.rt());
    if (i.op != Op::sh || !options.widescreen_sites.count(physical(pc))) return plain;
    return fmt::format("site_stored_value(0x{:08X}, 0x{:08X}, {})", pc, i.word, plain);
}

std::string Emitter::operation(const Instruction& i, u32 pc, bool in_slot) const {
    const std::string at = fmt::format("0x{:08X}", pc), s = reg(i.rs()), t = reg(i.rt());
    const u32 rd = i.rd();
    const std::string into_rd = rd ? reg(rd) + " = " : "(void)",
                      into_rt = i.rt() ? reg(i.rt()) + " = " : "(void)";
    switch (i.op) {
    case Op::sb: return fmt::format("store_byte(ctx, {}, {}, {});", at, address(i), t);
    case Op::sh: return fmt::format("store_half(ctx, {}, {}, {});", at, address(i), stored_value(i, pc));
    case Op::sw: return fmt::format("store_word(ctx, {}, {}, {});", at, address(i), t);
    case Op::swl: return fmt::format("merge_word_left(ctx, {}, {}, {});", at, address(i), t);
    case Op::swr: return fmt::format("merge_word_right(ctx, {}, {}, {});", at, address(i), t);
    case Op::mult: return fmt::format("hilo_busy(ctx, multiply_signed(ctx, {}, {}));", s, t);
    case Op::multu: return fmt::format("hilo_busy(ctx, multiply_unsigned(ctx, {}, {}));", s, t);
    case Op::div: return fmt::format("hilo_busy(ctx, divide_signed(ctx, {}, {}));", s, t);
    case Op::divu: return fmt::format("hilo_busy(ctx, divide_unsigned(ctx, {}, {}));", s, t);
    case Op::mfhi: return fmt::format("{}ctx->hi; psx_hilo_stall(ctx);", into_rd);
    case Op::mflo: return fmt::format("{}ctx->lo; psx_hilo_stall(ctx);", into_rd);
    case Op::mthi: return fmt::format("ctx->hi = {};", s);
    case Op::mtlo: return fmt::format("ctx->lo = {};", s);
    case Op::syscall:
        return fmt::format("if (system_call(ctx, {}, {})) {{ {} }}", at, hex(i.code()), exit_text());
    case Op::break_:
        // The game's own code never gets here: compilers put BREAK behind a division by zero.
        return fmt::format("psx_break_exception(ctx, {}, {}); {}", hex(i.code()), at, return_text());
    case Op::mtc0:
        if (in_slot)
            return fmt::format("move_to_cop0(ctx, {}, {});", rd,
                               t); // the jump's own poll takes the interrupt
        return fmt::format("if (move_to_cop0(ctx, {}, {}) && interrupted_before(ctx, 0x{:08X})) {{ {} }}", rd,
                           t, pc + 4, exit_text());
    case Op::rfe: return "return_from_exception(ctx);";
    case Op::mfc2:
        return into_rt + site_value(i, pc, fmt::format("move_from_gte(ctx, {}, {})", rd, i.rt())) + ";";
    case Op::cfc2: return fmt::format("{}move_from_gte_control(ctx, {}, {});", into_rt, rd, i.rt());
    case Op::mtc2: return fmt::format("move_to_gte(ctx, {}, {});", rd, t);
    case Op::ctc2: return fmt::format("move_to_gte_control(ctx, {}, {});", rd, t);
    case Op::cop2: return fmt::format("psx_gte_command(ctx, 0x{:07X});", i.word & 0x1FFFFFF);
    case Op::lwc2: return fmt::format("load_gte(ctx, {}, {});", i.rt(), address(i));
    case Op::swc2: return fmt::format("store_gte(ctx, {}, {}, {});", at, i.rt(), address(i));
    default:
        return destination(i) ? fmt::format("{} = {};", reg(destination(i)), site_value(i, pc, computed(i)))
                              : "";
    }
}

void Emitter::instruction(const Instruction& i, u32 pc, bool in_slot) {
    std::string text;
    const std::string into_rt = i.rt() ? reg(i.rt()) + " = " : "(void)";
    const std::string hook = calls_before(i, pc);
    if (i.load()) // a load does the common steps itself
        text = hook + trap(i, pc) + into_rt + site_value(i, pc, load(i, pc)) + ";";
    else if (i.op == Op::mfc0) // reads before its own cycle
        text = hook + fmt::format("{}move_from_cop0(ctx, {}, {});", into_rt, i.rd(), i.rt());
    else
        text = fmt::format("read_registers(ctx, {}); ", hex(i.named_registers())) + hook + trap(i, pc) +
               operation(i, pc, in_slot);
    line(text + " // " + disassemble(pc, i.word));
}

void Emitter::slot(u32 pc) {
    fetch(pc);
    instruction(decode(code.word(pc)), pc, true);
}

void Emitter::transfer(const Instruction& i, u32 pc) {
    line(fmt::format("read_registers(ctx, {}); // {}", hex(i.named_registers()), disassemble(pc, i.word)));
    if (const std::string calls = calls_before(i, pc); !calls.empty()) line(calls);
    if (i.op == Op::j) {
        slot(pc + 4);
        edge(i.target(pc));
        return;
    }
    line("{");
    if (i.conditional_branch()) {
        line(fmt::format("const int taken = {};", condition(i, pc)));
        if (i.links()) line(fmt::format("{} = {};", reg(REG_RA), hex(pc + 8)));
        slot(pc + 4);
        line("if (taken) {");
        const u32 target = i.target(pc);
        if (game() && target <= pc && target >= current->entry && current->has_label(target) &&
            wait_loop(target, pc).waits) {
            const Wait loop = wait_loop(target, pc);
            line(fmt::format("poll_at(ctx, 0x{:08X});", target));
            line(fmt::format("if (plain_timing) pass_known_rounds(ctx, 0x{:08X}, {}, {});", target,
                             loop.counter, loop.until));
            line(fmt::format("goto L_{:08X};", target));
        } else {
            edge(target);
        }
        line("}");
        edge(pc + 8);
    } else {
        jump_out(i, pc);
    }
    line("}");
}

// JAL, JALR and JR: the dispatcher runs the target next, and comes back to the label behind a call.
void Emitter::jump_out(const Instruction& i, u32 pc) {
    const std::string next = hex(pc + 8);
    line(fmt::format("const u32 target = {};", i.op == Op::jal ? hex(i.target(pc)) : reg(i.rs())));
    const u32 link = i.op == Op::jal ? (u32)REG_RA : i.op == Op::jalr ? i.rd() : 0;
    if (link) line(fmt::format("{} = {};", reg(link), next));
    slot(pc + 4);
    // In BIOS code the link survives a delay slot that writes the same register.
    if (link && !game() && decode(code.word(pc + 4)).registers_written() >> link & 1)
        line(fmt::format("{} = {};", reg(link), next));
    if (!found.context_restores.count(pc) || game()) {
        leave("target");
        return;
    }
    line("poll_at(ctx, target);");
    line("ctx->resume_pc = target;");
    line("psx_exception_restart();");
    line(exit_text());
}

void Emitter::edge(u32 target) {
    if (target >= current->entry && target < current->end && current->has_label(target)) {
        line(fmt::format("poll_at(ctx, 0x{:08X});", target));
        line(fmt::format("goto L_{:08X};", target));
    } else {
        leave(hex(target));
    }
}

void Emitter::leave(const std::string& target) {
    line(fmt::format("{}(ctx, {});", leave_name(), target));
    line(return_text());
}

// Behind the last instruction lies other code: the game calls it when it is a function of its own.
void Emitter::run_into(u32 next) {
    const Function* const neighbour = found.function_at(next);
    if (options.form != CodeForm::game || !neighbour || neighbour->entry != next) {
        leave(hex(next));
        return;
    }
    line("ctx->resume_pc = 0;");
    line(fmt::format("if (game_entry_pristine(0x{:08X}))", next));
    line(fmt::format("    {}(ctx);", function_name(next)));
    line("else");
    line(fmt::format("    ctx->resume_pc = 0x{:08X};", next));
    line(exit_text());
}

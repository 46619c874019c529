// Loads and stores of straight code. Where each goes shows when it runs; those that go to neighbouring places
// are looked at together.
#include "bus/quiet_stack.h"
#include "emitter.h"
#include "emitter_text.h"

#include <algorithm>
#include <fmt/format.h>

namespace {

constexpr u32 ram_latency = 5, gte_load_cycles = 4, first_load_cycles = 2; // as LoadShadow counts them

bool merges(const Instruction& i) { return i.op == Op::lwl || i.op == Op::lwr; }
bool from_stack(const Instruction& i) { return i.load() && !merges(i) && i.rs() == REG_SP; }

std::string plus(const char* pointer, i32 offset) {
    return offset ? fmt::format("{} + {}", pointer, offset) : pointer;
}

// Offsets from the stack pointer, of the first and the last access.
bool fits_stack_row(i32 low, i32 high) { return low >= 0 && high <= STACK_ROW_BYTES - 8; }

} // namespace

// Functions load what they have put on the stack. Whether the first and the last place are plain memory tells
// it of all.
void Emitter::begin_frame(Straight& at, u32 pc) {
    const Instruction first = decode(code.word(pc));
    if (!game() || pc < at.frame_end || !from_stack(first)) return;
    i32 low = first.offset(), high = low;
    u32 count = 0, end = pc + 4;
    Straight ahead = at;
    for (u32 next = pc; goes_on(ahead, next); next += 4) {
        const Instruction i = decode(code.word(next));
        if (i.transfers()) ahead.last = next + 8;
        if (from_stack(i)) {
            low = std::min(low, i.offset());
            high = std::max(high, i.offset());
            count++;
            end = next + 4;
        }
        if (i.registers_written() >> REG_SP & 1) break;
    }
    if (count < 2 && hot) return;
    const bool in_row = !hot && fits_stack_row(low, high);
    if (in_row) low = 0;
    const std::string first_place = fmt::format("{} + {}", reg(REG_SP), hex((u32)low)),
                      last_place = fmt::format("{} + {}", reg(REG_SP), hex((u32)high));
    if (in_row) {
        line(fmt::format("frame = stack_row({});", reg(REG_SP)));
        look(at, pc, fmt::format("beside_stack({})", reg(REG_SP)),
             fmt::format("loads_beside_stack({}, {})", reg(REG_SP), last_place), "frame");
    } else {
        go_on_generally(at, pc, fmt::format("!(frame = ram_row({}, {}))", first_place, last_place));
    }
    at.frame_low = low;
    at.frame_end = end;
}

// Functions begin with a row of stores into their part of the stack, and others fill structures.
void Emitter::begin_store_row(Straight& at, u32 pc) {
    const auto plain = [&](const Instruction& i) {
        return i.plain_store() && i.offset() % (i32)access_bytes(i.op) == 0;
    };
    const Instruction first = decode(code.word(pc));
    if (!game() || hot || pc < at.row_end || !plain(first)) return;
    i32 low = first.offset(), high = low;
    u32 count = 0, end = pc, widest = 1;
    for (u32 next = pc; goes_on(at, next); next += 4) {
        const Instruction i = decode(code.word(next));
        const bool stores = plain(i) && i.rs() == first.rs();
        if ((!stores && !only_computes(i)) || has_instruction_hook(i, next)) break;
        if (i.registers_written() >> first.rs() & 1) break;
        if (!stores) continue;
        low = std::min(low, i.offset());
        high = std::max(high, i.offset());
        widest = std::max(widest, access_bytes(i.op));
        count++;
        end = next + 4;
    }
    const bool on_stack = first.rs() == REG_SP && fits_stack_row(low, high);
    if (count < 2 && !on_stack) return;
    if (on_stack) low = 0;
    const std::string first_place = fmt::format("{} + {}", reg(first.rs()), hex((u32)low)),
                      last_place = fmt::format("{} + {}", reg(first.rs()), hex((u32)high));
    if (on_stack) {
        line(fmt::format("row = stack_row({});", reg(REG_SP)));
        look(at, pc, fmt::format("beside_stack({})", reg(REG_SP)),
             fmt::format("stores_beside_stack({}, {}, {})", reg(REG_SP), last_place, widest - 1), "row");
    } else {
        const std::string places = fmt::format("({}, {}, {})", first_place, last_place, widest - 1);
        line(fmt::format("row = guest_ram + (({}) & guest_ram_mask);", first_place));
        look(at, pc, "!plain_row" + places, "odd_row" + places, "row");
    }
    line(fmt::format("guest_store_count += {};", count));
    at.row_low = low;
    at.row_end = end;
}

// Finds what the load at `pc` reads: `from`, and whether that lies in the scratchpad, which answers at once.
void Emitter::reach_memory(const Straight& exit, u32 exit_pc, const Straight& at, const Instruction& i,
                           u32 pc) {
    if (from_stack(i) && pc < at.frame_end) return;
    const std::string place =
        merges(i) ? fmt::format("(({}) & ~3u)", address(i)) : fmt::format("({})", address(i));
    const u32 low_bits = game() || merges(i) ? 0 : access_bytes(i.op) - 1;
    line(fmt::format("from = ram_at({0}); far = not_plain_ram({0}, {1});", place, low_bits));
    const std::string misaligned = low_bits ? fmt::format("({} & {}) || ", place, low_bits) : "";
    const bool at_once = hot || i.op == Op::lwc2; // no calls there; here the time is told after a wait
    if (at_once)
        go_on_generally(exit, exit_pc,
                        fmt::format("far && ({}!(from = scratchpad_place({})))", misaligned, place));
    else
        look(exit, exit_pc, "far",
             fmt::format("{}scratchpad_at({}, {})",
                         low_bits ? fmt::format("{} & {} ? 0 : ", place, low_bits) : "", place,
                         sooner(at, i, pc)),
             "from");
    if (hot) line(fmt::format("if (UNLIKELY(far)) t -= {};", sooner(at, i, pc)));
}

// The cycles by which the scratchpad answers the load at `pc` before RAM does.
std::string Emitter::sooner(const Straight& at, const Instruction& i, u32 pc) const {
    u32 cycles = at.loads.pending == LoadShadow::none ? first_load_cycles : 0;
    if (i.op == Op::lwc2) return fmt::format("{}", cycles + gte_load_cycles);
    Straight then = at;
    then.loads.ram_load(i.rt(), i.named_registers());
    cycles += ram_latency - shaded(then, pc + 4);
    const bool may_follow_load = pc == at.start && (!hot || hot->behind_loads);
    return fmt::format("{}{}", cycles, may_follow_load ? " - (begun & 2)" : "");
}

void Emitter::straight_load(Straight& at, const Instruction& i, u32 pc) {
    const bool framed = from_stack(i) && pc < at.frame_end;
    const std::string from = framed ? plus("frame", i.offset() - at.frame_low) : "from", old = reg(i.rt());
    std::string value;
    switch (i.op) {
    case Op::lb: value = fmt::format("(u32)(i8)byte_at({})", from); break;
    case Op::lbu: value = fmt::format("byte_at({})", from); break;
    case Op::lh: value = fmt::format("(u32)(i16)half_at({})", from); break;
    case Op::lhu: value = fmt::format("half_at({})", from); break;
    case Op::lw: value = fmt::format("word_at({})", from); break;
    case Op::lwl: value = fmt::format("merge_left({}, {}, word_at({}))", address(i), old, from); break;
    default: value = fmt::format("merge_right({}, {}, word_at({}))", address(i), old, from); break;
    }
    at.spent += at.loads.ram_load(i.rt(), i.named_registers());
    at.shader = (i32)i.rt();
    at.may_be_gone = false;
    line(fmt::format("{}{}; cut = {}; // {}", i.rt() ? reg(i.rt()) + " = " : "(void)",
                     site_value(i, pc, value), framed ? "0" : "far", disassemble(pc, i.word)));
}

void Emitter::straight_store(const Straight& at, const Instruction& i, u32 pc, const std::string& now) {
    const std::string note = " // " + disassemble(pc, i.word), value = stored_value(i, pc);
    const u32 bytes = access_bytes(i.op);
    if (hot)
        line(fmt::format("put(to, {}, {}); stores++;", value, bytes) + note);
    else if (pc < at.row_end)
        line(fmt::format("put({}, {}, {});", plus("row", i.offset() - at.row_low), value, bytes) + note);
    else
        line(
            trap(i, pc) +
            fmt::format("straight_store(ctx, {}, 0x{:08X}, {}, {}, {});", now, pc, address(i), value, bytes) +
            note);
}

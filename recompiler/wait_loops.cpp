// Loops that only wait: their rounds are all alike until a device does something, so they pass at once.
#include "emitter.h"
#include "emitter_text.h"

#include <fmt/format.h>

namespace {

bool looks(const Instruction& i) { return i.load() && i.op != Op::lwl && i.op != Op::lwr; }

bool counts(const Instruction& i) {
    return i.op == Op::addiu && i.rs() == i.rt() && (i.offset() == 1 || i.offset() == -1);
}

} // namespace

// The loop from `start` to the slot of its branch, if it only looks, at most for a number of times.
// What a round reads it has not left behind itself, so each one does the same as the last until
// somebody else writes.
Emitter::Wait Emitter::wait_loop(u32 start, u32 branch) const {
    u32 written = 0, carried = 0;
    Wait loop;
    for (u32 pc = start; pc <= branch + 4; pc += 4) {
        const Instruction i = decode(code.word(pc));
        const bool leaves = i.conditional_branch() && (i.target(pc) < start || i.target(pc) > branch + 4);
        const bool transfers = (leaves || pc == branch) && !i.links();
        if (!looks(i) && !only_computes(i) && !transfers) return {};
        if (options.widescreen_sites.count(physical(pc)) || has_instruction_hook(i, pc)) return {};
        carried |= i.registers_read() & ~written;
        written |= i.registers_written() & ~1u;
        loop.loads += looks(i);
    }
    const u32 changing = carried & written;
    loop.waits = !changing || find_counter(&loop, start, branch, changing, written);
    return loop;
}

// The one register that changes from round to round only counts, and decides nothing but when to give up.
bool Emitter::find_counter(Wait* loop, u32 start, u32 branch, u32 changing, u32 written) const {
    u32 steps = 0, tests = 0;
    for (u32 pc = start; pc <= branch + 4; pc += 4) {
        const Instruction i = decode(code.word(pc));
        if (!((i.registers_read() | i.registers_written()) & changing)) continue;
        if (counts(i)) {
            loop->counter = i.rt();
            steps++;
        } else if (i.conditional_branch()) {
            const u32 other = i.registers_read() & ~changing & ~1u;
            for (loop->until = 0; other >> loop->until > 1;) loop->until++;
            if (other & written) return false;
            tests++;
        } else {
            return false;
        }
    }
    return !(changing & (changing - 1)) && steps == 1 && tests <= 1;
}

// Behind the poll at the end of a round.
void Emitter::pass_rounds(const Straight& at, u32 start, u32 branch) {
    const Wait loop = wait_loop(start, branch);
    if (!loop.waits) return;
    const bool in_sight = at.start == start && at.loads.idle() && loop.loads <= 1 && !loop.counter;
    if (in_sight) // the scratchpad answers sooner than RAM
        line(fmt::format("{}TOLD(pass_equal_rounds({}));", loop.loads ? "if (!cut) " : "", at.spent));
    else
        line(fmt::format("TOLD(pass_known_rounds(ctx, 0x{:08X}, {}, {}));", start, loop.counter, loop.until));
}

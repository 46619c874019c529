// The third form, of innermost loops without calls: the guest's registers stand in variables of the host, and
// whether the code is in the cache and no device is due is asked once a round. Whatever is unusual leaves the
// loop (X_ label), puts everything back and goes on in one of the other forms.
#include "emitter.h"
#include "emitter_text.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace {

constexpr u32 loop_max = 96; // instructions
constexpr u32 slowest_load = 8, longest_wait = 38;

bool fits(const Instruction& i) {
    const bool merges_into_memory = i.op == Op::swl || i.op == Op::swr;
    const bool coprocessor = i.word >> 28 == 4 || i.op == Op::lwc2 || i.op == Op::swc2;
    return i.valid() && !coprocessor && !merges_into_memory && !i.links() && !i.jump_to_register();
}

} // namespace

// Whether the loop can hold the instruction at `pc`.
bool Emitter::stays_in_loop(u32 pc) const {
    const Instruction i = decode(code.word(pc));
    return fits(i) && runs_unhooked(i, pc) && !options.widescreen_sites.count(physical(pc));
}

// Behind the last branch back to `start`; 0 = no such loop.
u32 Emitter::loop_end(u32 start) const {
    u32 end = 0;
    for (u32 pc = start; pc < start + 4 * loop_max && pc < current->end; pc += 4) {
        const bool slot = pc > start && decode(code.word(pc - 4)).transfers();
        if ((!slot && !found.code.count(pc)) || !stays_in_loop(pc)) break;
        const Instruction i = decode(code.word(pc));
        if (!i.transfers()) continue;
        const u32 target = i.target(pc);
        if (target == start && stays_in_loop(pc + 4)) end = pc + 8;
        if (target > start && target <= pc) break; // a loop inside
    }
    return end && !wait_loop(start, end - 8).waits ? end : 0;
}

// The first word of each line that every round runs through.
std::set<u32> Emitter::loop_lines(u32 start, u32 end) const {
    std::set<u32> lines;
    u32 jumped_over = start;
    for (u32 pc = start; pc < end; pc += 4) {
        if (pc >= jumped_over) lines.insert(std::max(start, pc & ~(cache_line - 1)));
        const Instruction i = decode(code.word(pc));
        if (i.transfers() && i.target(pc) > pc && i.target(pc) < end)
            jumped_over = std::max(jumped_over, i.target(pc));
        if (i.transfers()) lines.insert(std::max(start, (pc + 4) & ~(cache_line - 1)));
    }
    return lines;
}

u32 Emitter::longest_round(u32 start, u32 end) const {
    u32 cycles = 0;
    for (u32 pc = start; pc < end; pc += 4) {
        const Instruction i = decode(code.word(pc));
        cycles += i.load() ? slowest_load : i.op == Op::mfhi || i.op == Op::mflo ? longest_wait : 1;
    }
    return cycles;
}

// Stands before the stretch that begins at `start`.
void Emitter::hot_loop(u32 start) {
    const u32 end = loop_end(start);
    if (!end) return;
    HotLoop loop{.start = start, .end = end, .lines = loop_lines(start, end)};
    std::string body = hot_blocks(loop);
    if (loop.behind_loads) body = hot_blocks(loop); // now that it is known
    if (loop.closed) write_hot_loop(loop, body);
}

// All blocks that can be reached in the loop.
std::string Emitter::hot_blocks(HotLoop& loop) {
    const u32 start = loop.start;
    std::string before = std::exchange(out, "");
    hot = &loop;
    registers_in_variables = &loop.named;
    loop.blocks = {start};
    std::set<u32> written;
    while (!loop.blocks.empty()) {
        const u32 pc = loop.blocks.extract(loop.blocks.begin()).value();
        if (!written.insert(pc).second) continue;
        out += fmt::format("H_{:08X}_{:08X}:\n", start, pc); // loops may overlap
        if (pc == start) {
            const char* const begun = beginning(start).load_first ? "" : "begun = 0; ";
            line(fmt::format("if (UNLIKELY(t >= room)) {}",
                             loop_exit(fmt::format("{}goto S_{:08X};", begun, start))));
        }
        Straight at{pc, {}};
        if (pc != start) straight_line(at, pc);
        straight_body(at);
    }
    hot = nullptr;
    registers_in_variables = nullptr;
    return std::exchange(out, before);
}

void Emitter::write_hot_loop(const HotLoop& loop, const std::string& body) {
    u32 changed = 0; // by blocks that were written, or not
    for (u32 pc = loop.start; pc < loop.end; pc += 4) changed |= decode(code.word(pc)).registers_written();
    changed &= loop.named;
    const u32 longest = longest_round(loop.start, loop.end);
    std::string condition = fmt::format("plain_stores && now + {} < quiet_limit", longest);
    if (!loop.behind_loads || !decode(code.word(loop.start)).load()) condition += " && !begun";
    for (const u32 pc : loop.lines) condition += fmt::format(" && in_icache(0x{:08X})", pc);
    line(fmt::format("if (LIKELY({})) {{", condition));
    line(fmt::format("const i32 room = (i32)(quiet_limit - now) - {};", longest));
    line("TELL_TIME(0);"); // the loop needs the host's registers for itself
    line("i32 t = 0, shader = -1;");
    line("u32 passed = 0, stores = 0, leave;"); // polls, and what it has stored
    for (u32 n = 1; n < 32; n++)
        if (loop.named >> n & 1) line(fmt::format("u32 r{0} MAYBE_UNUSED = R({0});", n));
    out += body;
    out += fmt::format("X_{:08X}:\n", loop.start);
    for (u32 n = 1; n < 32; n++)
        if (changed >> n & 1) line(fmt::format("R({0}) = r{0};", n));
    line("if (shader >= 0) loads_over(ctx, (u32)shader);");
    line("HEAR_TIME();");
    line("now += (u64)(i64)t;");
    line("polls += passed;");
    line("guest_store_count += stores;");
    line("switch (leave) {");
    for (size_t n = 0; n < loop.exits.size(); n++)
        line(fmt::format("{}: {}", n + 1 < loop.exits.size() ? fmt::format("case {}", n) : "default",
                         loop.exits[n]));
    line("}");
    line("}");
    out += fmt::format("S_{:08X}: MAYBE_UNUSED;\n", loop.start);
}

// Leaves the loop; `text` then goes on from there.
std::string Emitter::loop_exit(const std::string& text) {
    const auto known = std::ranges::find(hot->exits, text);
    const size_t number = known - hot->exits.begin();
    if (known == hot->exits.end()) hot->exits.push_back(text);
    return fmt::format("{{ leave = {}; goto X_{:08X}; }}", number, hot->start);
}

// True when the edge stays in the loop and was written.
bool Emitter::hot_edge(const Straight& at, u32 target) {
    if (target < hot->start || target >= hot->end || !current->has_label(target)) return false;
    const ShadowedEdge edge = edge_in_shadow(at.loads, target);
    const auto in_loop = [&](u32 pc) {
        return hot->lines.count(std::max(hot->start, pc & ~(cache_line - 1)));
    };
    if (!edge.known || (!at.loads.idle() && !std::ranges::all_of(edge.lines, in_loop))) return false;
    line(fmt::format("t += {}; passed++;", at.spent));
    if (at.shader >= 0) line(fmt::format("shader = {};", at.shader));
    if (edge.saved) line(fmt::format("if (!cut) t -= {};", edge.saved));
    if (edge.behind_load) line("t -= 2;");
    if (hot->behind_loads && decode(code.word(target)).load())
        line(fmt::format("begun = {};", edge.behind_load ? 2 : 0));
    line(fmt::format("goto H_{:08X}_{:08X};", hot->start, target));
    hot->blocks.insert(target);
    hot->behind_loads |= edge.behind_load;
    hot->closed |= target == hot->start;
    return true;
}

#include "discovery.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

bool Function::has_label(u32 pc) const { return std::binary_search(labels.begin(), labels.end(), pc); }

const Function* Discovery::function_at(u32 pc) const {
    auto next = std::upper_bound(functions.begin(), functions.end(), pc,
                                 [](u32 address, const Function& f) { return address < f.entry; });
    if (next == functions.begin()) return nullptr;
    --next;
    return pc < next->end ? &*next : nullptr;
}

namespace {

constexpr u32 jump_table_entries_max = 1024;
constexpr u32 merged_function_bytes_max = 0x8000;

// What is known about a register while following a straight path.
struct Value {
    enum Kind : u8 { unknown, constant, indexed, table_word } kind = unknown; // indexed: base + something
    u32 base = 0;
};

struct PathState {
    std::array<Value, 32> reg{};
    u32 bound = 0;         // of the last SLTIU: entries of a jump table that follows
    u32 restored_from = 0; // base register of the last load of sp, when that isn't sp itself
    bool restored_ra = false;

    void step(const Instruction& i);
};

void PathState::step(const Instruction& i) {
    const Value s = reg[i.rs()], t = reg[i.rt()];
    Value result;
    u32 destination = i.rt();
    switch (i.op) {
    case Op::lui: result = {Value::constant, i.immediate() << 16}; break;
    case Op::addi:
    case Op::addiu:
        if (s.kind == Value::constant || s.kind == Value::indexed)
            result = {s.kind, s.base + (u32)i.offset()};
        if (i.rs() == 0) result = {Value::constant, (u32)i.offset()};
        break;
    case Op::ori:
        if (s.kind == Value::constant) result = {Value::constant, s.base | i.immediate()};
        break;
    case Op::add:
    case Op::addu:
        destination = i.rd();
        if (i.rt() == 0)
            result = s;
        else if (i.rs() == 0)
            result = t;
        else if (s.kind == Value::constant && t.kind != Value::constant)
            result = {Value::indexed, s.base};
        else if (t.kind == Value::constant && s.kind != Value::constant)
            result = {Value::indexed, t.base};
        break;
    case Op::lw:
        if (s.kind == Value::indexed) result = {Value::table_word, s.base + (u32)i.offset()};
        if (i.rt() == REG_SP && i.rs() != REG_SP) restored_from = i.rs();
        if (i.rt() == REG_RA) restored_ra = i.rs() != REG_SP;
        break;
    case Op::sltiu: bound = i.immediate(); break;
    default: {
        const u32 written = i.registers_written();
        for (u32 r = 1; r < 32; r++)
            if (written >> r & 1) reg[r] = {};
        return;
    }
    }
    if (destination) reg[destination] = result;
}

class Finder {
  public:
    Finder(const GuestCode& code, const DiscoveryOptions& options) : code(code), options(options) {}

    Discovery run() {
        for (const u32 entry : code.entries) add_entry(entry);
        follow_all();
        do {
            take_pointers_in_data();
            follow_all();
        } while (options.whole_image && take_gaps());
        return divide();
    }

  private:
    struct Edge {
        u32 from, to;
    };

    const GuestCode& code;
    const DiscoveryOptions& options;
    Discovery found;
    std::set<u32> entries;
    std::set<u32> labels;
    std::set<u32> slots;
    std::set<u32> unknown;
    std::vector<u32> queue;
    std::vector<Edge> branches;

    bool is_code(u32 pc) const { return found.code.count(pc) || slots.count(pc); }

    void add_entry(u32 pc) {
        if (entries.insert(pc).second) queue.push_back(pc);
    }
    void add_label(u32 pc) {
        if (labels.insert(pc).second) queue.push_back(pc);
    }

    void follow_all() {
        while (!queue.empty()) {
            const u32 pc = queue.back();
            queue.pop_back();
            if (!found.code.count(pc)) follow(pc);
        }
    }

    void follow(u32 pc) {
        if (!code.segment_at(pc) || !decode(code.word(pc)).valid()) {
            if (code.segment_at(pc)) unknown.insert(pc);
            return;
        }
        PathState state;
        while (code.segment_at(pc) && !found.code.count(pc)) {
            const Instruction i = decode(code.word(pc));
            if (!i.valid()) return;
            const bool has_slot = i.transfers();
            if (has_slot && (!code.segment_at(pc + 4) || !slot_allowed(pc + 4))) return;
            found.code.insert(pc);
            if (has_slot) {
                slots.insert(pc + 4);
                const PathState before = state;
                state.step(i);
                state.step(decode(code.word(pc + 4)));
                note_constants(state, decode(code.word(pc + 4)));
                transfer(i, pc, before);
                if (!goes_on_behind(i)) return;
                pc += 8;
                if (i.links()) state = PathState{}; // the callee may have changed everything
                continue;
            }
            state.step(i);
            note_constants(state, i);
            if (i.op == Op::syscall || i.op == Op::mtc0) add_label(pc + 4); // an exception can return there
            if (i.op == Op::break_) return;
            pc += 4;
        }
    }

    bool slot_allowed(u32 pc) const {
        const Instruction slot = decode(code.word(pc));
        return slot.valid() && !slot.transfers();
    }

    static bool goes_on_behind(const Instruction& i) {
        return (i.conditional_branch() && !i.always_taken()) || i.links();
    }

    void transfer(const Instruction& i, u32 pc, const PathState& state) {
        if (goes_on_behind(i)) add_label(pc + 8);
        const Value& jumped_to = state.reg[i.rs()];
        if (i.op == Op::jal) {
            if (const u32 target = code.run_address(i.target(pc))) add_entry(target);
        } else if (i.jump_to_register() && jumped_to.kind == Value::constant) {
            found.far_jumps.insert(jumped_to.base);
            if (const u32 target = code.run_address(jumped_to.base)) add_entry(target);
        } else if (i.op == Op::j || i.conditional_branch()) {
            const u32 target = i.target(pc);
            if (!code.segment_at(target)) return;
            add_label(target);
            branches.push_back({pc, target});
        } else if (i.op == Op::jr && i.rs() == REG_RA) {
            if (state.restored_from && state.restored_ra) found.context_restores.insert(pc);
        } else if (i.op == Op::jr && jumped_to.kind == Value::table_word) {
            read_jump_table(jumped_to.base, state.bound, pc);
        }
    }

    void read_jump_table(u32 table, u32 bound, u32 pc) {
        const u32 count = bound ? std::min(bound, jump_table_entries_max) : jump_table_entries_max;
        for (u32 i = 0; i < count; i++) {
            const u32 at = code.run_address(table + 4 * i);
            if (!at || at & 3 || is_code(at)) return;
            const u32 target = code.run_address(code.word(at));
            if (!target || target & 3 || !decode(code.word(target)).valid()) return;
            if (!bound && (target > pc + 0x8000 || target + 0x8000 < pc)) return;
            add_label(target);
        }
    }

    void note_constants(const PathState& state, const Instruction& i) {
        if (i.op != Op::addiu && i.op != Op::ori) return;
        const Value& value = state.reg[i.rt()];
        if (value.kind == Value::constant && value.base >= 0x10000) take_pointer(value.base);
    }

    void take_pointer(u32 pointer) {
        const u32 pc = code.run_address(pointer);
        if (!pc || pc & 3 || entries.count(pc)) return;
        const bool small_number = pointer < 0x10000; // may mean anything
        if (found.code.count(pc) && !small_number)
            add_label(pc);
        else if (looks_like_function(pc))
            add_entry(pc);
    }

    void take_pointers_in_data() {
        for (const Segment& segment : code.segments)
            for (u32 pc = segment.run; pc < segment.end(); pc += 4)
                if (!is_code(pc)) take_pointer(code.word(pc));
    }

    // Code whose purpose nobody told: every instruction is one up to a return or a jump, and it uses only
    // registers that a caller sets.
    bool looks_like_function(u32 pc) const {
        constexpr u32 set_by_caller = 0xF0FF00F1; // r0, a0 to a3, s0 to s7, gp, sp, fp, ra
        u32 set = set_by_caller;
        if (code.word(pc) == 0) return false;
        for (u32 n = 0; n < 512; n++, pc += 4) {
            if (!code.segment_at(pc) || !code.segment_at(pc + 4)) return false;
            const Instruction i = decode(code.word(pc));
            if (!i.valid() || (i.registers_read() & ~set)) return false;
            set |= i.registers_written();
            if (!i.transfers()) continue;
            const Instruction slot = decode(code.word(pc + 4));
            if (!slot.valid() || slot.transfers()) return false;
            if (i.op != Op::jr && i.op != Op::jalr && !code.segment_at(i.target(pc))) return false;
            if (i.op == Op::jr || i.op == Op::j) return true;
            if (i.links()) set |= 1u << 2 | 1u << 3 | 1u << REG_RA; // results of the call
            if (i.conditional_branch()) set = 0xFFFFFFFF;           // another path may have set the rest
        }
        return false;
    }

    bool take_gaps() {
        bool taken = false;
        for (const Segment& segment : code.segments) {
            bool behind_code = false;
            for (u32 pc = segment.run; pc < segment.end(); pc += 4) {
                if (is_code(pc)) {
                    behind_code = true;
                    continue;
                }
                const u32 word = code.word(pc);
                if (word == 0) continue;
                const bool prologue = (word & 0xFFFF8000) == 0x27BD8000; // addiu sp,sp,-n
                if ((behind_code || prologue) && looks_like_function(pc)) {
                    add_entry(pc);
                    follow_all();
                    taken = true;
                }
                behind_code = is_code(pc);
            }
        }
        return taken;
    }

    Discovery divide() {
        for (const Segment& segment : code.segments) divide(segment);
        std::sort(found.functions.begin(), found.functions.end(),
                  [](const Function& a, const Function& b) { return a.entry < b.entry; });
        found.unknown_targets.assign(unknown.begin(), unknown.end());
        return std::move(found);
    }

    void divide(const Segment& segment) {
        std::vector<u32> body;
        for (u32 pc = segment.run; pc < segment.end(); pc += 4)
            if (found.code.count(pc)) body.push_back(pc);
        if (body.empty()) return;

        std::set<u32> starts;
        for (auto e = entries.lower_bound(segment.run); e != entries.end() && *e < segment.end(); ++e)
            if (found.code.count(*e)) starts.insert(*e);
        starts.insert(body.front());
        split_at_tail_calls(segment, starts);
        merge_over_branches(segment, starts);

        for (auto start = starts.begin(); start != starts.end(); ++start) {
            const auto next = std::next(start);
            const u32 limit = next == starts.end() ? segment.end() : *next;
            const auto last = std::prev(std::lower_bound(body.begin(), body.end(), limit));
            Function function{*start, *last + (decode(code.word(*last)).transfers() ? 8u : 4u), {}, {}};
            add_labels(function, limit);
            found.functions.push_back(std::move(function));
        }
    }

    // J into another function calls what it jumps to and leaves the return to it.
    void split_at_tail_calls(const Segment& segment, std::set<u32>& starts) const {
        for (const Edge& edge : branches)
            if (decode(code.word(edge.from)).op == Op::j && segment.holds(edge.to) &&
                found.code.count(edge.to) &&
                (!segment.holds(edge.from) || starts.upper_bound(edge.from) != starts.upper_bound(edge.to)))
                starts.insert(edge.to);
    }

    // A loop that spans two entries is one function with an entry in its middle.
    void merge_over_branches(const Segment& segment, std::set<u32>& starts) const {
        for (const Edge& edge : branches) {
            if (!segment.holds(edge.from) || !segment.holds(edge.to) || starts.count(edge.to)) continue;
            const u32 low = std::min(edge.from, edge.to), high = std::max(edge.from, edge.to);
            const auto first = std::prev(starts.upper_bound(low));
            const auto behind = starts.upper_bound(high);
            const u32 end = behind == starts.end() ? segment.end() : *behind;
            if (std::next(first) == behind || high - *first > merged_function_bytes_max || end < high)
                continue;
            starts.erase(std::next(first), behind);
        }
    }

    void add_labels(Function& function, u32 limit) const {
        for (auto l = labels.lower_bound(function.entry); l != labels.end() && *l < limit; ++l)
            if (found.code.count(*l)) function.labels.push_back(*l);
        for (auto e = entries.upper_bound(function.entry); e != entries.end() && *e < limit; ++e)
            if (found.code.count(*e)) function.labels.push_back(*e), function.more_entries.push_back(*e);
        for (const AddressRange& range : code.patched)
            for (u32 pc = std::max(range.start, function.entry); pc < std::min(range.end, limit); pc += 4)
                if (found.code.count(pc)) function.labels.push_back(pc);
        std::sort(function.labels.begin(), function.labels.end());
        function.labels.erase(std::unique(function.labels.begin(), function.labels.end()),
                              function.labels.end());
    }
};

} // namespace

Discovery discover(const GuestCode& code, const DiscoveryOptions& options) {
    return Finder(code, options).run();
}

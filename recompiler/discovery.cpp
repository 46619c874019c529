#include "discovery.h"

#include <algorithm>
#include <array>
#include <map>
#include <numeric>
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
constexpr u32 function_instructions_max = 1500; // compilers take disproportionately long for more

// What is known about a register while following a straight path. The unknown values met on it are numbered,
// so that the index of a jump table is recognised as the value that was compared before.
struct Value {
    enum Kind : u8 {
        unknown,
        constant,
        variable,   // an unknown value plus `base`
        scaled,     // four times an unknown value plus `base`
        indexed,    // the same, but `base` is an address
        table_word, // loaded from there
    } kind = unknown;
    u32 base = 0;
    u32 number = 0;
    bool computed = false; // a sum or difference with unknown parts
};

struct PathState {
    std::array<Value, 32> reg{};
    u32 values = 0;
    u32 bound = 0;         // of the last SLTIU: entries of a jump table that follows
    Value compared;        // with that bound
    u32 restored_from = 0; // base register of the last load of sp, when that isn't sp itself
    bool restored_ra = false;

    void step(const Instruction& i);

  private:
    Value named(u32 n);
    static Value sum(const Value& a, const Value& b);
};

// The register's value, with a number if nothing is known about it.
Value PathState::named(u32 n) {
    if (n == 0) return {Value::constant, 0, 0};
    if (reg[n].kind == Value::unknown) reg[n] = {Value::variable, 0, ++values, reg[n].computed};
    return reg[n];
}

Value PathState::sum(const Value& a, const Value& b) {
    if (b.kind == Value::constant && a.kind != Value::constant) return sum(b, a);
    if (a.kind != Value::constant) return {Value::unknown, 0, 0, true};
    if (a.base == 0) return b;
    switch (b.kind) {
    case Value::constant: return {Value::constant, a.base + b.base, 0};
    case Value::scaled:
    case Value::indexed: return {Value::indexed, a.base + b.base, b.number};
    case Value::variable: return {Value::indexed, a.base + b.base, 0};
    default: return {Value::unknown, 0, 0, true};
    }
}

void PathState::step(const Instruction& i) {
    const Value s = named(i.rs()), t = named(i.rt());
    Value result;
    u32 destination = i.rt();
    switch (i.op) {
    case Op::lui: result = {Value::constant, i.immediate() << 16, 0}; break;
    case Op::addi:
    case Op::addiu:
        result = s;
        result.base += (u32)i.offset();
        if (s.kind == Value::table_word) result = {};
        break;
    case Op::ori:
        if (s.kind == Value::constant) result = {Value::constant, s.base | i.immediate(), 0};
        if (i.immediate() == 0) result = s;
        break;
    case Op::sll:
        destination = i.rd();
        if (t.kind == Value::variable && i.shift() == 2) result = {Value::scaled, 4 * t.base, t.number};
        break;
    case Op::or_:
        destination = i.rd();
        if (i.rt() == 0 || i.rs() == 0) result = i.rt() == 0 ? s : t;
        break;
    case Op::add:
    case Op::addu:
        destination = i.rd();
        result = sum(s, t);
        break;
    case Op::sub:
    case Op::subu:
        destination = i.rd();
        result.computed = true;
        break;
    case Op::lw:
        if (s.kind == Value::indexed) result = {Value::table_word, s.base + (u32)i.offset(), s.number};
        if (i.rt() == REG_SP && i.rs() != REG_SP) restored_from = i.rs();
        if (i.rt() == REG_RA) restored_ra = i.rs() != REG_SP;
        break;
    case Op::sltiu:
        bound = i.immediate();
        compared = s;
        break;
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
        } while ((options.whole_image && take_gaps()) || take_computed_jumps());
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
    std::vector<u32> ordered_code; // as it was before the pointers in data were looked at
    std::vector<Edge> branches;
    std::vector<u32> computed_jumps; // whose targets nobody has looked for yet

    bool is_code(u32 pc) const { return found.code.count(pc) || slots.count(pc); }

    void add_entry(u32 pc) {
        if (pc % 4) return; // data can look like a jump to anywhere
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
                if (i.links()) {
                    if (function_behind_call(pc)) return;
                    state = PathState{}; // the callee may have changed everything
                }
                continue;
            }
            state.step(i);
            note_constants(state, i);
            if (i.op == Op::syscall || i.op == Op::mtc0) add_label(pc + 4); // an exception can return there
            if (i.op == Op::break_) return;
            pc += 4;
        }
    }

    bool begins_with_prologue(u32 pc) const {
        return code.segment_at(pc) && (code.word(pc) & 0xFFFF8000) == 0x27BD8000; // addiu sp,sp,-n
    }

    // The function that begins right behind a call: the call never returns. 0 = none.
    u32 function_behind_call(u32 pc) const {
        while (code.segment_at(pc) && code.word(pc) == 0) pc += 4;
        return begins_with_prologue(pc) ? pc : 0;
    }

    bool slot_allowed(u32 pc) const {
        const Instruction slot = decode(code.word(pc));
        return slot.valid() && !slot.transfers();
    }

    static bool goes_on_behind(const Instruction& i) {
        return (i.conditional_branch() && !i.always_taken()) || i.links();
    }

    void transfer(const Instruction& i, u32 pc, const PathState& state) {
        if (const u32 function = i.links() ? function_behind_call(pc + 8) : 0)
            add_entry(function);
        else if (goes_on_behind(i))
            add_label(pc + 8);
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
            const Value& compared = state.compared;
            const bool same = compared.kind == Value::variable && compared.number == jumped_to.number;
            // Compilers fold the lowest case number into the table's address.
            read_jump_table(jumped_to.base - (same ? 4 * compared.base : 0), state.bound, pc);
        } else if (i.op == Op::jr && (jumped_to.kind == Value::indexed || jumped_to.computed)) {
            computed_jumps.push_back(pc);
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
        if (labels.count(pc) && !begins_with_prologue(pc)) return;
        const bool small_number = pointer < 0x10000; // may mean anything
        if (small_number || begins_with_prologue(pc) || !inside_function(pc)) {
            if (looks_like_function(pc, set_by_caller)) add_entry(pc);
        } else if (found.code.count(pc) || looks_like_function(pc, ~0u)) {
            add_label(pc);
        }
    }

    // Known code, or what lies between the known code of one function: the cases of a switch, for one.
    bool inside_function(u32 pc) const {
        if (found.code.count(pc)) return true;
        const auto behind = std::lower_bound(ordered_code.begin(), ordered_code.end(), pc);
        if (behind == ordered_code.begin() || behind == ordered_code.end()) return false;
        const auto next = entries.upper_bound(*std::prev(behind));
        return next == entries.end() || *behind < *next;
    }

    void take_pointers_in_data() {
        ordered_code.assign(found.code.begin(), found.code.end());
        std::sort(ordered_code.begin(), ordered_code.end());
        for (const Segment& segment : code.segments)
            for (u32 pc = segment.run; pc < segment.end(); pc += 4)
                if (!is_code(pc)) take_pointer(code.word(pc));
    }

    // Code whose purpose nobody told: every instruction is one up to a return or a jump, and it uses only
    // registers that a caller sets.
    static constexpr u32 set_by_caller = 0xF0FF00F1; // r0, a0 to a3, s0 to s7, gp, sp, fp, ra
    bool looks_like_function(u32 pc, u32 set) const {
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
                if (code.word(pc) == 0) continue;
                if ((behind_code || begins_with_prologue(pc)) && looks_like_function(pc, set_by_caller)) {
                    add_entry(pc);
                    follow_all();
                    taken = true;
                }
                behind_code = is_code(pc);
            }
        }
        return taken;
    }

    // An unrolled loop is entered anywhere in its middle: code up to the next function, every
    // instruction a label.
    bool take_computed_jumps() {
        const std::vector<u32> jumps = std::move(computed_jumps);
        computed_jumps.clear();
        for (const u32 jump : jumps) {
            for (u32 pc = jump + 8; code.segment_at(pc) && !entries.count(pc); pc += 4) {
                if (!decode(code.word(pc)).valid() || begins_with_prologue(pc)) break;
                found.computed_targets.insert(pc);
                add_label(pc);
            }
        }
        follow_all();
        return !jumps.empty();
    }

    Discovery divide() {
        std::erase_if(branches, [&](const Edge& edge) { return !found.code.count(edge.to); });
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
        cut_long_functions(body, starts);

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

    // Cut where the fewest branches lead across, each of which then takes the way through the dispatcher.
    void cut_long_functions(const std::vector<u32>& body, std::set<u32>& starts) const {
        std::vector<i32> across(body.size() + 1);
        const auto place = [&](u32 pc) {
            return (size_t)(std::lower_bound(body.begin(), body.end(), pc) - body.begin());
        };
        for (const Edge& edge : branches) {
            const u32 low = std::min(edge.from, edge.to), high = std::max(edge.from, edge.to);
            if (low < body.front() || high > body.back()) continue;
            across[place(low) + 1]++;
            across[place(high) + 1]--;
        }
        std::partial_sum(across.begin(), across.end(), across.begin());
        const std::vector<u32> uncut(starts.begin(), starts.end());
        for (size_t n = 0; n < uncut.size(); n++) {
            size_t start = place(uncut[n]);
            const size_t end = n + 1 < uncut.size() ? place(uncut[n + 1]) : body.size();
            while (end - start > function_instructions_max) {
                const size_t longest = std::min<size_t>(function_instructions_max, end - start - 1);
                const auto best = std::min_element(across.begin() + (i64)(start + longest / 2),
                                                   across.begin() + (i64)(start + longest + 1));
                start = (size_t)(best - across.begin());
                starts.insert(body[start]);
            }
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

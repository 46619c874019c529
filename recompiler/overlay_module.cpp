/*
 * Turns a record of the guest words that ran into C source for a library, plus a list of the
 * address ranges and checksums behind each function. read_executed_code parses the record into
 * images; write_overlay_module has Divider split one image into functions, passes them to the
 * Emitter and writes both files under a name made from the place and two checksums. Divider's
 * steps have a fixed order, since the later ones read sets that the earlier ones filled.
 */
#include "overlay_module.h"

#include "base/checksums.h"
#include "board/guest_memory.h"
#include "source_files.h"

#include <algorithm>
#include <cstring>
#include <fmt/format.h>
#include <fstream>
#include <stdexcept>

namespace {

constexpr u32 ranges_max = 16;           // of one function in a library's list
constexpr u32 function_words_max = 1500; // compilers take disproportionately long for more
constexpr u32 page = 4096, segments = 0xE0000000;

// What the compiled form can do. BREAK and everything unknown stay with the interpreter.
bool compilable(const Instruction& i) { return i.valid() && i.op != Op::break_; }

// Holds a reference to the image, which must outlive it. run() moves the result out, so an object
// serves for one run.
class Divider {
  public:
    explicit Divider(const ExecutedCode& executed) : executed(executed) {}

    Discovery run() {
        take_instructions();
        take_labels();
        leave_out_slots();
        divide();
        return std::move(found);
    }

  private:
    const ExecutedCode& executed;
    Discovery found;
    // `instructions` includes delay slots. `labels` and `starts` may hold addresses that are not
    // in it, because the steps that use them for output walk `instructions` alone.
    std::set<u32> instructions, labels, starts;
    std::vector<AddressRange> branches; // within functions: from, to
    std::vector<AddressRange> jumps;    // may call, too, and leave the return to the function there

    Instruction at(u32 pc) const { return decode(executed.words.at(pc)); }
    bool ran(u32 pc) const { return executed.words.count(pc); }

    // A transfer needs its delay slot.
    void take_instructions() {
        for (const auto& [pc, word] : executed.words) {
            const Instruction i = decode(word);
            if (!compilable(i)) continue;
            // ran() has to come before at(), whose lookup throws for an absent word. A transfer
            // dropped here no longer makes the next word a slot.
            if (i.transfers() && (!ran(pc + 4) || !compilable(at(pc + 4)) || at(pc + 4).transfers()))
                continue;
            instructions.insert(pc);
        }
    }

    bool same_function(const AddressRange& jump) const {
        // Equal results mean that no start lies above the lower end and up to the higher one. With
        // starts 0x100 and 0x200, a jump from 0x120 to 0x1F0 stays inside, and one to 0x200
        // leaves.
        return starts.upper_bound(jump.start) == starts.upper_bound(jump.end);
    }

    static bool over(const AddressRange& way, u32 pc) {
        // The lower end is excluded, since a cut there does not part the two ends. A branch from
        // 0x120 back to 0x100 rules out 0x104 to 0x120 but lets a function begin at 0x100.
        return std::min(way.start, way.end) < pc && pc <= std::max(way.start, way.end);
    }

    bool inside_branch(u32 pc) const {
        return std::ranges::any_of(branches, [&](const AddressRange& b) { return over(b, pc); });
    }

    // Inside a loop, or a jump leads over it: the interpreter has stopped there once, no function begins.
    bool inside_jump(u32 pc) const {
        return std::ranges::any_of(jumps,
                                   [&](const AddressRange& j) { return over(j, pc) && same_function(j); });
    }

    // The instructions before lead there: the interpreter has stopped in their midst.
    bool run_into(u32 pc) const {
        if (!instructions.count(pc - 4)) return false;
        if (!is_slot(pc - 4)) return true;
        // pc - 4 is the slot of this transfer. Control comes back behind a call and falls through
        // a conditional branch, but does not go on behind a JR or J.
        const Instruction before = at(pc - 8);
        return before.links() || (before.conditional_branch() && !before.always_taken());
    }

    // Each function found may show that another jump leaves its own.
    void take_starts(const std::set<u32>& inner) {
        std::set<u32> entries;
        for (const u32 entry : executed.entries)
            if (!inner.count(entry) && !run_into(entry) && !inside_branch(entry)) entries.insert(entry);
        // Repeats until a pass adds no start; the initial value equals no real size, so one pass
        // always runs. A jump from 0x100 to 0x300 holds back an entry at 0x200 until a start such
        // as 0x280 parts its ends. Then its target may become a start and the entry is free.
        // Starts are only added, so the loop ends.
        for (size_t before = ~(size_t)0; before != starts.size();) {
            before = starts.size();
            for (const u32 entry : entries)
                if (!inside_jump(entry)) starts.insert(entry);
            for (const AddressRange& jump : jumps)
                if (!same_function(jump) && !inside_branch(jump.end)) starts.insert(jump.end);
        }
    }

    void take_labels() {
        std::set<u32> inner; // reached from within: no function begins there
        u32 behind = 0;
        for (const u32 pc : instructions) {
            const Instruction i = at(pc);
            // There is a gap before pc, so control does not come here from the word above and
            // needs a label.
            if (pc != behind) labels.insert(pc);
            behind = pc + 4;
            if (i.op == Op::syscall || i.op == Op::mtc0) labels.insert(pc + 4);
            if (!i.transfers()) continue;
            if (i.links() || (i.conditional_branch() && !i.always_taken()))
                inner.insert(pc + 8);
            else
                labels.insert(pc + 8); // the next case of a switch, for one
            if (i.op == Op::jal) starts.insert(i.target(pc));
            if (i.op != Op::j && !i.conditional_branch()) continue;
            inner.insert(i.target(pc));
            (i.op == Op::j ? jumps : branches).push_back({pc, i.target(pc)});
        }
        labels.insert(inner.begin(), inner.end());
        labels.insert(executed.entries.begin(), executed.entries.end());
        // Has to follow the loop, because it tests against all branches, jumps and call targets.
        take_starts(inner);
        labels.insert(starts.begin(), starts.end());
    }

    bool is_slot(u32 pc) const { return instructions.count(pc - 4) && at(pc - 4).transfers(); }

    void leave_out_slots() {
        // A slot with a label stays in, for control can reach it without its transfer.
        for (const u32 pc : instructions)
            if (!is_slot(pc) || labels.count(pc)) found.code.insert(pc);
    }

    // A function ends where the next one begins, or where its list of ranges or its size would get too long.
    void divide() {
        u32 words = 0, runs = 0, behind = 0;
        for (const u32 pc : instructions) {
            runs += pc != behind;
            // A 17th run or 1500 words force a cut. It waits while pc is a delay slot, which keeps
            // a transfer and its slot together, so a function may reach 1501 words.
            const bool begins = starts.count(pc) || runs > ranges_max || words >= function_words_max;
            if (found.functions.empty() || (begins && !is_slot(pc))) {
                found.functions.push_back({pc, pc, {}, {}});
                words = 0;
                runs = 1;
            }
            Function& function = found.functions.back();
            if (labels.count(pc)) function.labels.push_back(pc);
            function.end = behind = pc + 4;
            words++;
        }
    }
};

struct Ranges {
    std::vector<AddressRange> list;
    u32 crc = 0;
};

// The words of a function, delay slots included, and their checksum as they lie in RAM.
Ranges ranges_of(const Function& function, const ExecutedCode& executed, const Discovery& found) {
    Ranges ranges;
    std::vector<u32> words;
    for (u32 pc = function.entry; pc < function.end; pc += 4) {
        // A slot missing from found.code is recognised by the transfer before it, so its word
        // still enters the range and the checksum.
        const bool slot = found.code.count(pc - 4) && decode(executed.words.at(pc - 4)).transfers();
        if (!found.code.count(pc) && !(slot && pc != function.entry)) continue;
        if (ranges.list.empty() || ranges.list.back().end != pc) ranges.list.push_back({pc, pc});
        ranges.list.back().end = pc + 4;
        words.push_back(executed.words.at(pc));
    }
    ranges.crc = crc32((const u8*)words.data(), words.size() * 4);
    return ranges;
}

GuestCode guest_code_of(const ExecutedCode& executed) {
    // Needs at least one word. The segment spans the lowest to the highest address, and places
    // between that did not run stay zero.
    const u32 first = executed.words.begin()->first, last = executed.words.rbegin()->first;
    Segment segment{first, first, first, std::vector<u32>((last - first) / 4 + 1)};
    for (const auto& [pc, word] : executed.words) segment.words[(pc - first) / 4] = word;
    GuestCode code;
    code.segments.push_back(std::move(segment));
    return code;
}

} // namespace

std::vector<ExecutedCode> read_executed_code(const std::filesystem::path& path) {
    std::ifstream file(path);
    if (!file) throw std::runtime_error(fmt::format("{}: cannot read", path.string()));
    std::vector<ExecutedCode> images;
    u32 address, word;
    // A number that fails to parse ends in the throw, as an unknown kind does. `w` and `e` lines
    // belong to the last image, so one must precede them; a repeated address keeps its last word.
    for (std::string kind; file >> kind;) {
        if (kind == "image" && file >> std::hex >> word)
            images.push_back({word, {}, {}});
        else if (kind == "w" && !images.empty() && file >> std::hex >> address >> word)
            images.back().words[address] = word;
        else if (kind == "e" && !images.empty() && file >> std::hex >> address)
            images.back().entries.insert(address);
        else
            throw std::runtime_error(fmt::format("{}: what is '{}'?", path.string(), kind));
    }
    for (ExecutedCode& image : images) { // what else the file may say has never run
        // The unsigned difference also catches addresses below the segment: 0x7FFFFFFC less
        // 0x80000000 wraps to 0xFFFFFFFC.
        const auto nowhere = [&](u32 at) { return at - image.segment >= RAM_BYTES_MAX || at % 4; };
        std::erase_if(image.words, [&](const auto& word) { return nowhere(word.first); });
        std::erase_if(image.entries, nowhere);
    }
    return images;
}

Discovery divide_executed_code(const ExecutedCode& code) { return Divider(code).run(); }

std::string write_overlay_module(const ExecutedCode& executed, const EmitOptions& sites,
                                 const std::string& interface, const std::filesystem::path& folder) {
    const Discovery found = divide_executed_code(executed);
    // Has to precede guest_code_of, which reads the first and last word; a function found proves
    // that there is one.
    if (found.functions.empty()) return {};
    const GuestCode code = guest_code_of(executed);
    EmitOptions form = sites;
    form.form = CodeForm::overlay;
    form.straight_code = form.host_calls = true;
    Emitter emitter(code, found, form);

    std::string declarations, text, list;
    for (const Function& function : found.functions) {
        declarations += fmt::format("GeneratedFunction {};\nstatic GeneratedCode {};\n",
                                    emitter.function_name(function.entry), emitter.code_name(function.entry));
        text += emitter.function(function);
        const Ranges ranges = ranges_of(function, executed, found);
        list += fmt::format("F {:08x} {:08x}\n", function.entry, ranges.crc);
        // Ranges are given in KSEG0 whatever segment the code ran in: 0xA0010000 becomes
        // 0x80010000. The F line keeps the entry as it ran.
        for (const AddressRange& range : ranges.list)
            list += fmt::format("R {:08x} {:x}\n", (range.start & ~segments) | 0x80000000,
                                range.end - range.start);
    }
    // The interface enters the checksum but not the C file, so a change to it alone still changes
    // the name.
    const std::string whole = interface + text;
    const u32 content = crc32((const u8*)list.data(), list.size()),
              form_crc = crc32((const u8*)whole.data(), whole.size());
    const std::string name = fmt::format(
        "{:08x}_{:08x}_{:08x}", executed.words.begin()->first & ~segments & ~(page - 1), content, form_crc);
    // The P line and OVERLAY_PAIR carry the same two checksums, which ties the library to its
    // list.
    write_text_file(folder / (name + ".ranges"),
                    fmt::format("# vantrel overlay provenance hosted-v1\nS {:08x}\nP {:08x}{:08x}\n{}",
                                executed.segment, content, form_crc, list));
    write_text_file(folder / (name + ".c"),
                    fmt::format("// Generated from guest code; changes are lost.\n"
                                "#define OVERLAY_PAIR 0x{:08x}{:08x}ull\n"
                                "#include \"processor/recompiled/overlay_binding.h\"\n"
                                "#include \"processor/recompiled/instruction_forms.h\"\n\n{}\n{}",
                                content, form_crc, declarations, text));
    return name;
}

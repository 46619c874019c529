#include "game_module.h"

#include "base/checksums.h"
#include "processor/recompiled/generated_module.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <stdexcept>

namespace {

struct Record {
    u32 resume_pc, range;
    std::string function;
};

struct Tables {
    std::map<u32, Record> entries; // by guest address
    std::vector<AddressRange> ranges;
    std::vector<u32> hook_sites;

    void add(const Function& function, const Emitter& emitter, SourceFiles& files);
    std::string text(const GuestCode& code, const std::vector<u8>& executable) const;
};

void Tables::add(const Function& function, const Emitter& emitter, SourceFiles& files) {
    const u32 range = (u32)ranges.size();
    ranges.push_back({function.entry, function.end});
    const std::string name = emitter.function_name(function.entry);
    files.declare(name);
    if (emitter.calls_host_functions()) files.declare_code(emitter.code_name(function.entry));
    for (const u32 label : function.labels) entries[label] = {label, range, name};
    entries[function.entry] = {0, range, name};
    if (emitter.has_function_hook(function.entry))
        hook_sites.push_back(physical(function.entry) | ASKS_AT_FUNCTION);
    for (u32 pc = function.entry; pc < function.end; pc += 4)
        if (emitter.asks_before(pc)) hook_sites.push_back(physical(pc) | ASKS_AT_INSTRUCTION);
    for (const u32 entry : function.more_entries) {
        if (!emitter.has_function_hook(entry)) continue;
        hook_sites.push_back(physical(entry) | ASKS_AT_FUNCTION);
        files.declare(emitter.function_name(entry));
        entries[entry] = {0, range, emitter.function_name(entry)};
    }
}

std::string Tables::text(const GuestCode& code, const std::vector<u8>& executable) const {
    const Segment& segment = code.segments.front();
    const u32 first = segment.run, last = entries.rbegin()->first;
    std::string out = "static const GameEntryRecord game_entry_table[] = {\n";
    for (const auto& [address, record] : entries)
        out += fmt::format("    {{0x{:08X}, 0x{:X}, {}, 1, {}}},\n", address, record.resume_pc, record.range,
                           record.function);
    out += "};\n\nstatic const GameCodeRange game_code_ranges[] = {\n";
    for (const AddressRange& range : ranges)
        out += fmt::format("    {{0x{:08X}, 0x{:X}}},\n", range.start, range.end - range.start);
    out += "};\n\nstatic const u32 game_range_checksums[] = {";
    u32 number = 0, column = 0;
    const auto cell = [&](auto value) { out += fmt::format("{}{},", column++ % 16 ? " " : "\n    ", value); };
    for (const AddressRange& range : ranges)
        cell(crc32(&executable[range.start - first],
                   std::min<size_t>(range.end, first + executable.size()) - range.start));
    out += "\n};\n\nstatic const u32 game_entry_index[] = {";
    column = 0;
    for (u32 address = first; address <= last; address += 4) cell(entries.count(address) ? ++number : 0);
    out += "\n};\n\n";
    out += "static const u32 game_hook_sites[] = {";
    column = 0;
    for (const u32 site : std::set(hook_sites.begin(), hook_sites.end())) cell(fmt::format("0x{:X}", site));
    out += " 0};\n\n";
    constexpr u32 page = 0x800;
    out += fmt::format(
        "static const GameModule this_module = {{\n    game_entry_table, {}, game_code_ranges, {}, game_entry_index, {},\n"
        "    0x{:X}, 0x{:X}, 0x{:X}, game_range_checksums, game_hook_sites}};\n\n",
        entries.size(), ranges.size(), (last - first) / 4 + 1, physical(first), physical(first) & ~(page - 1),
        (physical(segment.end()) + page - 1) & ~(page - 1));
    return out + "#include \"processor/recompiled/linked_game.h\"\n";
}

} // namespace

static void refuse_odd_addresses(const GameModuleInput& game) {
    std::vector<u32> addresses = game.entries;
    addresses.push_back(game.load_address);
    for (const std::set<u32>* sites : {&game.emit.function_hooks, &game.emit.instruction_hooks,
                                       &game.emit.prepared_sites, &game.emit.widescreen_sites})
        addresses.insert(addresses.end(), sites->begin(), sites->end());
    for (const u32 address : addresses)
        if (address & 3)
            throw std::runtime_error(
                fmt::format("no instruction can stand at 0x{:08X}: it is no multiple of 4", address));
}

ModuleCounts write_game_module(const GameModuleInput& game, const ModuleOptions& options) {
    GuestCode code;
    refuse_odd_addresses(game);
    code.segments.push_back({game.load_address, game.load_address, game.load_address, words_of(game.bytes)});
    for (const auto& [address, word] : game.patches)
        code.segments[0].words.at((address - physical(game.load_address)) / 4) = word;
    code.entries = game.entries;
    const Discovery found = discover(code, {game.whole_image});
    if (found.functions.empty()) throw std::runtime_error("no code found in the executable");
    EmitOptions form = game.emit;
    form.form = CodeForm::game;
    form.straight_code = form.host_calls = options.binding == Binding::linked;
    Emitter emitter(code, found, form);
    SourceFiles files(options.folder, options.stem, options.binding, options.parts);
    Tables tables;
    for (const Function& function : found.functions) {
        std::string text = emitter.function(function);
        for (const u32 entry : function.more_entries)
            if (emitter.has_function_hook(entry)) text += emitter.hooked_entry(function, entry);
        files.add_function(std::move(text));
        tables.add(function, emitter, files);
    }
    files.write(tables.text(code, game.bytes));
    return {(u32)found.functions.size(), (u32)tables.entries.size(), (u32)found.unknown_targets.size(),
            (u32)found.code.size()};
}

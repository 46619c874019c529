#include "bios_module.h"

#include "base/checksums.h"
#include "bios/bios_modules.h"
#include "emitter.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace {

struct Entry {
    u32 key;
    std::string function;
    u32 start, end; // keys of the function around it
};

EmitOptions bios_form(const ModuleOptions& options) {
    EmitOptions form;
    form.straight_code = options.binding == Binding::linked;
    return form;
}

class BiosModuleWriter {
  public:
    BiosModuleWriter(const BiosImage& image, const ModuleOptions& options)
        : image(image), options(options), code(guest_code_of(image)), found(discover(code, {})),
          emit_options(bios_form(options)), emitter(code, found, emit_options),
          files(options.folder, options.stem, options.binding, options.parts) {}

    ModuleCounts write() {
        for (const Function& function : found.functions) {
            files.add_function(emitter.function(function));
            files.declare(emitter.function_name(function.entry));
            add_entries(function);
        }
        for (const u32 target : found.unknown_targets) add_unknown(target);
        write_uncached_entry();
        files.write(tables());
        return {(u32)found.functions.size(), label_count, (u32)found.unknown_targets.size(),
                (u32)found.code.size()};
    }

  private:
    const BiosImage& image;
    const ModuleOptions& options;
    const GuestCode code;
    const Discovery found;
    const EmitOptions emit_options;
    Emitter emitter;
    SourceFiles files;
    std::string stubs;
    std::map<u32, Entry> entries;
    u32 label_count = 0;
    std::string uncached_function = "0";

    void add_entries(const Function& function) {
        const std::string name = emitter.function_name(function.entry);
        const u32 start = code.key(function.entry), end = start + (function.end - function.entry);
        entries[start] = {start, name, start, end};
        for (const u32 label : function.labels) {
            if (label == function.entry || code.patch_at(label)) continue;
            const u32 at = code.image_address(label);
            const std::string stub = fmt::format("resume_{:08X}", at);
            stubs +=
                fmt::format("static void {}(CpuContext* ctx) {{ ctx->resume_pc = 0x{:08X}; {}(ctx); }}\n",
                            stub, at, name);
            entries[code.key(label)] = {code.key(label), stub, start, end};
            label_count++;
        }
    }

    void add_unknown(u32 target) {
        const u32 at = code.image_address(target), key = code.key(target);
        const std::string stub = fmt::format("unknown_{:08X}", at);
        stubs += fmt::format(
            "static void {}(CpuContext* ctx) {{ fail_fast_unknown_dispatch(ctx, 0x{:08X}, 0x{:08X}); }}\n",
            stub, at, key);
        entries.try_emplace(key, Entry{key, stub, key, key + 4});
    }

    // The kernel's first routine once more, for the address through which nothing is cached.
    void write_uncached_entry() {
        if (!image.uncached_kernel_entry) return;
        const Function* const first = found.function_at(image.kernel.start);
        if (!first) return;
        const u32 bytes = first->end - first->entry, alias = image.uncached_kernel_entry;
        GuestCode uncached;
        uncached.segments.push_back({alias, code.image_address(first->entry), first->entry, {}});
        for (u32 at = first->entry; at < first->end; at += 4)
            uncached.segments[0].words.push_back(code.word(at));
        uncached.entries = {alias};
        Discovery same = discover(uncached, {false});
        Function whole{alias, alias + bytes, {}, {}};
        for (const Function& part : same.functions)
            whole.labels.insert(whole.labels.end(), part.labels.begin(), part.labels.end());
        Emitter writer(uncached, same, emit_options);
        writer.set_name(uncached_function = fmt::format("func_{:08X}", alias));
        files.add_function(writer.function(whole));
        files.declare(uncached_function);
    }

    std::string tables() const {
        std::string out = stubs + "\nstatic const DispatchEntry dispatch_table[] = {\n";
        for (const auto& [key, entry] : entries)
            out += fmt::format("    {{0x{:08X}, 0, {}}},\n", key, entry.function);
        out += "};\n\nstatic const KernelFunction kernel_functions[] = {\n";
        for (const auto& [key, entry] : entries)
            if (image.kernel.holds(key))
                out += fmt::format("    {{0x{:X}, 0x{:X}, 0x{:X}}},\n", key, entry.start, entry.end);
        out += "};\n\nstatic const KernelPatchRange patch_ranges[] = {\n";
        for (const AddressRange& range : image.patched)
            out += fmt::format("    {{0x{:X}, 0x{:X}}},\n", range.start, range.end);
        if (image.patched.empty()) out += "    {0, 0},\n";
        out += "};\n\n";
        out += image_info();
        out += fmt::format("static const ShellWindow shell_window = {{0x{:X}, 0x{:X}, 0x{:X}}};\n",
                           physical(shell_run), image.shell_bytes, image.shell_rom_offset);
        out += fmt::format("static const u32 uncached_kernel_entry = 0x{:X};\n", image.uncached_kernel_entry);
        out += fmt::format("static GeneratedFunction* const uncached_kernel_function = {};\n\n",
                           uncached_function);
        out += "#include \"processor/recompiled/bios_dispatcher.h\"\n\n";
        const bool linked = options.binding == Binding::linked;
        out += fmt::format(
            "{}const GeneratedBiosModule {} = {{\n    &image_info, run_from, run_until,\n"
            "    kernel_functions, sizeof kernel_functions / sizeof kernel_functions[0],\n    patch_ranges, {}}};\n",
            linked ? "" : "static ", linked ? options.stem : "this_module", image.patched.size());
        out += linked ? "\n#include \"processor/recompiled/linked_module.h\"\n"
                      : "\n#include \"processor/recompiled/module_exports.h\"\n";
        return out;
    }

    std::string image_info() const {
        u32 sum = 0;
        for (const u32 word : words_of(image.bytes)) sum += word;
        const std::string sha = sha256_of(image.bytes.data(), image.bytes.size());
        return fmt::format(
            "static const BiosImageInfo image_info = {{\n"
            "    .kernel_start = 0x{:X},\n    .kernel_end = 0x{:X},\n    .kernel_rom_offset = 0x{:X},\n"
            "    .shell_entry = 0x{:X},\n    .deliver_event_return = 0x{:X},\n    .rom_size = 0x{:X},\n"
            "    .crc32 = 0x{:08X},\n    .second_checksum = 0x{:08X},\n    .sha256 = \"{}\",\n"
            "    .name = \"{}\",\n    .shipped = {},\n}};\n",
            image.kernel.start, image.kernel.end, image.kernel_rom_offset, physical(shell_run),
            image.deliver_event_return, image.bytes.size(), crc32(image.bytes.data(), image.bytes.size()),
            sum, sha, image.name, image.shipped ? 1 : 0);
    }
};

} // namespace

ModuleCounts write_bios_module(const BiosImage& image, const ModuleOptions& options) {
    return BiosModuleWriter(image, options).write();
}

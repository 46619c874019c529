// overlay_functions COMPILER TOOLCHAIN GAME.TOML CAPTURES FOLDER: compiles what a game once loaded, loads the
// libraries, and runs each function from each place where it can be entered, from random registers and
// memory, against the interpreter.
#include "config/game_config.h"
#include "overlays/library_cache.h"
#include "overlays/native_runtime.h"
#include "processor/power_on.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "recompiler/overlay_module.h"
#include "support/files.h"
#include "support/side_by_side.h"

#include "board/guest_memory.h"

#include <cstring>
#include <fmt/format.h>
#include <map>

namespace fs = std::filesystem;

namespace {

// Compiles captured code into libraries through a wrapping script, then checks them against the
// interpreter. The script leaves the generator's input behind as code.txt, from which main reads
// the pieces of code back. For each piece main puts the words into guest memory, loads what isn't
// loaded yet and lets compare enter the native functions that places_of has found. Guest memory,
// the random generator and the totals carry over from one piece to the next. The first failure
// ends the program through fail.
[[noreturn]] void fail(const std::string& text) {
    fmt::print(stderr, "{}\n", text);
    exit(1);
}

// The libraries must meet the comparison's memory and polls, not the program's own; and the
// generator's input stays.
std::string wrapped_compiler(const std::string& compiler, const fs::path& toolchain, const fs::path& folder) {
    std::string names;
    // Each name becomes a macro on the compiler's command line: psx_read32 turns into
    // -Dpsx_read32=__wrap_psx_read32, so the generated source calls the wrapped function without
    // being edited.
    for (const char* name : {"psx_read32", "psx_read16", "psx_read8", "psx_write32", "psx_write16",
                             "psx_write8", "psx_checkpoint", "psx_syscall"})
        names += fmt::format(" -D{0}=__wrap_{0}", name);
    const fs::path home = folder / compiler;
    fs::create_directories(home);
    std::string real = "gcc";
    if (compiler == "tcc") {
        real = toolchain / "tcc/tcc";
        // What lies beside the real tcc is linked beside the script too; tcc itself is left out
        // because the script takes that name.
        for (const auto& entry : fs::directory_iterator(toolchain / "tcc"))
            if (entry.path().filename() != "tcc")
                fs::create_directory_symlink(entry.path(), home / entry.path().filename());
    }
    // The script copies code.txt from beside any .c file it is given, then replaces itself with
    // the real compiler, so the caller gets that compiler's own exit status.
    write_file(
        home / compiler,
        fmt::format(
            "#!/bin/sh\nfor word; do case $word in *.c) cp \"$(dirname \"$word\")/code.txt\" '{}';; esac; done\n"
            "exec '{}'{} \"$@\"\n",
            folder.string(), real, names));
    fs::permissions(home / compiler, fs::perms::owner_all);
    return home / compiler;
}

struct Place {
    GeneratedFunction* function;
    bool begins;
};

std::map<u32, Place> places_of(const ExecutedCode& code) {
    std::map<u32, Place> places;
    for (const Function& function : divide_executed_code(code).functions) {
        // The mask drops the segment bits: 0x80012340 is looked up as 0x00012340.
        const i32 candidate = native_candidate_containing(code.segment, function.entry & 0x1FFFFFFF);
        if (candidate < 0) fail(fmt::format("no library has {:08x}", function.entry));
        for (const u32 label : function.labels)
            places[label] = {native_candidates[candidate].function, false};
        // Comes after the labels, so that an entry which is also a label still counts as a
        // beginning.
        places[function.entry] = {native_candidates[candidate].function, true};
    }
    return places;
}

void compare(const ExecutedCode& code, std::mt19937& random, side_by_side::Totals& totals) {
    const std::map<u32, Place> places = places_of(code);
    side_by_side::CompiledCode compiled;
    compiled.find = [&](u32 pc, u32* resume) -> GeneratedFunction* {
        const auto found = places.find(pc);
        // With no native function at this address, null is the answer and resume stays untouched.
        if (found == places.end()) return nullptr;
        *resume = pc;
        return found->second.function;
    };
    compiled.begins_function = [&](u32 pc) { return places.count(pc) && places.at(pc).begins; };
    compiled.polls_between_functions = true;
    // The end is exclusive, hence the 4 for the last word: words from 0x80010000 to 0x80010008
    // give 0x10000 to 0x1000C. This relies on the words being in order of address.
    compiled.code = {{code.words.begin()->first & 0x1FFFFFFF, (code.words.rbegin()->first & 0x1FFFFFFF) + 4}};
    for (const auto& [pc, place] : places)
        for (int round = 0; round < 200; round++)
            if (const std::string text = side_by_side::compare(compiled, pc, random, totals); !text.empty())
                fail(text);
}

// A library that doesn't say otherwise makes the stack executable; newer systems refuse to load it.
bool stack_is_executable() {
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);)
        if (line.ends_with("[stack]")) return line.find(" rwx") != line.npos;
    return false;
}

} // namespace

int main(int count, char** values) {
    if (count != 6) fail("usage: overlay_functions COMPILER TOOLCHAIN GAME.TOML CAPTURES FOLDER");
    const std::string compiler = values[1];
    const fs::path toolchain = values[2], description = values[3], captures = values[4], folder = values[5];
    // Whatever the folder held is deleted, so no library from an earlier run can be loaded; never
    // name a folder with anything else in it.
    fs::remove_all(folder);
    const std::string own = wrapped_compiler(compiler, toolchain, folder);
    const std::string command = fmt::format(
        "'{0}/python/bin/python3' '{0}/compile_overlays.py' --captures '{1}' --game-toml '{2}' --recompiler '{0}/vantrel-game' --runtime-include '{0}/include' --project-root '{0}' --out-dir '{3}/cache' --cps --compiler {4} --{4} '{5}'",
        toolchain.string(), captures.string(), description.string(), folder.string(), compiler, own);
    if (system(command.c_str())) fail("the compilation failed");

    const GameConfig game = load_game_config(description);
    guest_memory_reset();
    native_runtime_init((folder / "cache").c_str(), game.id.c_str(), codegen_config_hash(game));
    // The fixed seed makes each run draw the same numbers, so a difference can be found again.
    std::mt19937 random(11);
    // Must come before the code is copied in, which it would otherwise overwrite.
    side_by_side::fill_memory(0, 0x200000, random);
    side_by_side::Totals totals{};
    u32 functions = 0;
    for (const ExecutedCode& code : read_executed_code(folder / "code.txt")) {
        for (const auto& [pc, word] : code.words) memcpy(guest_ram + (pc & guest_ram_mask), &word, 4);
        reset_code_guards_after_restore();
        // Goes through a copy, so that the loop holds even if loading changes the list.
        for (const CachedLibrary& library : std::vector(cached_libraries))
            if (!library.loaded) overlay_library_load(library.path);
        compare(code, random, totals);
        functions += (u32)divide_executed_code(code).functions.size();
    }
    fmt::print("{}: {} functions, {} runs, {} places compared\n", compiler, functions, totals.runs,
               totals.transfers);
    if (stack_is_executable()) fail("a library has made the stack executable");
    // Guards against an empty success: there must be three loads, and on average at least one
    // compared place for each run.
    if (native_stats.loads < 3 || totals.transfers < totals.runs) fail("too little was compared");
}

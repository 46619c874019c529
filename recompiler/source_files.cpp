/*
 * Gathers generated functions and declarations in memory and writes them as C files. write() comes
 * last: it spreads the functions over numbered parts, then writes the shared header and the file
 * of tables.
 */
#include "source_files.h"

#include <fmt/format.h>
#include <fstream>
#include <sstream>
#include <stdexcept>

SourceFiles::SourceFiles(std::filesystem::path folder, std::string stem, Binding binding, u32 parts)
    : folder(std::move(folder)), stem(std::move(stem)), parts(parts), linked(binding == Binding::linked) {
    // The parameter `stem` has been moved from by now, hence this->stem.
    heading = fmt::format("// Generated from guest code; changes are lost.\n"
                          "#include \"processor/recompiled/{}_binding.h\"\n"
                          "#include \"processor/recompiled/instruction_forms.h\"\n"
                          "#include \"{}.h\"\n\n",
                          linked ? "linked" : "table", this->stem);
}

void SourceFiles::add_function(std::string text) { functions.push_back(std::move(text)); }

// Several linked modules may hold the same guest address.
std::string SourceFiles::symbol(const std::string& function) const {
    return linked ? fmt::format(" __asm__(\"{}.{}\")", stem, function) : "";
}

void SourceFiles::declare(const std::string& function) {
    declarations += fmt::format("void {}(CpuContext* ctx){};\n", function, symbol(function));
}

void SourceFiles::declare_code(const std::string& function) {
    declarations += fmt::format("GeneratedCode {}{};\n", function, symbol(function));
}

void SourceFiles::write(const std::string& tables) {
    size_t total = 0, done = 0;
    for (const std::string& function : functions) total += function.size();
    auto next = functions.begin();
    for (u32 part = 0; part < parts; part++) {
        std::string text = heading;
        // A part fills until the running total reaches its share, without splitting a function;
        // the last takes the rest. With 100 bytes and 4 parts, a first function of 60 goes into
        // part 0, and part 1, whose limit is 50, holds the heading alone.
        for (; next != functions.end() && (part == parts - 1 || done < total * (part + 1) / parts); ++next) {
            text += *next;
            done += next->size();
        }
        write_text_file(folder / fmt::format("{}_{}.c", stem, part), text);
    }
    write_text_file(folder / (stem + ".h"), declarations);
    write_text_file(folder / (stem + ".c"), heading + tables);
}

void write_text_file(const std::filesystem::path& path, const std::string& text) {
    // An unchanged file keeps its modification time, so a build that goes by times does not
    // compile it again.
    if (std::ifstream old(path, std::ios::binary); old) {
        std::ostringstream held;
        held << old.rdbuf();
        if (held.str() == text) return;
    }
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << text;
    // Closing flushes the buffer, so the test below sees late write errors too.
    file.close();
    if (!file) throw std::runtime_error(fmt::format("{}: cannot write", path.string()));
}

// The C files of one module: its functions spread evenly over a fixed number of parts, so that several
// compilers work on it at once, and a main file with the tables.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

enum class Binding { linked, tables }; // how the code reaches the runtime

struct ModuleOptions {
    std::filesystem::path folder;
    std::string stem;
    Binding binding = Binding::linked;
    u32 parts = 1; // source files for the functions
};

struct ModuleCounts {
    u32 functions, labels, unknown_targets, instructions;
};

class SourceFiles {
  public:
    SourceFiles(std::filesystem::path folder, std::string stem, Binding binding, u32 parts);
    void add_function(std::string text);
    void declare(const std::string& function);
    void declare_code(const std::string& function); // of functions that call each other
    // STEM.h with the declarations, STEM.c with the tables, STEM_0.c and so on with the functions.
    void write(const std::string& tables);

  private:
    std::filesystem::path folder;
    std::string stem;
    std::string heading, declarations;
    std::string symbol(const std::string& function) const;
    u32 parts;
    bool linked;
    std::vector<std::string> functions;
};

// Leaves a file alone that holds this text already, so that nothing is compiled anew.
void write_text_file(const std::filesystem::path& path, const std::string& text);

// What the lines of a TOML or INI file say: headers and settings, with the lines that each of them takes.
#pragma once

#include "settings/ini_doc.h"

namespace cvf::hub {

struct Statement {
    size_t line = 0, end = 0; // [line, end)
    bool header = false;
    bool element = false;  // a header that begins a new element of a list of tables
    KeyPath path;          // of a setting: with the table it is in
    size_t table_size = 0; // the parts of the path that its header gives
    std::string key;       // as written
    std::string value;     // as written, without what follows it
    std::string comment;   // behind the value, with the blanks before it
};

// Lines that are neither are left out.
std::vector<Statement> ReadStatements(const Lines& lines, IniDoc::Format format);

} // namespace cvf::hub

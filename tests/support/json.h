// Judges JSON texts with Python's parser.
#pragma once

#include "support/files.h"

#include <cstdlib>

// `query` is an expression over the parsed document d, without double quotes.
inline bool json_file_holds(const std::string& path, const std::string& query) {
    return system(("python3 -c \"import json; d = json.load(open('" + path + "')); assert " + query + "\"")
                      .c_str()) == 0;
}

// The same for a file of many documents, one a line; `last` is the last of them.
inline bool json_lines_hold(const std::string& path, const std::string& query) {
    return system(("python3 -c \"import json; all_of = [json.loads(line) for line in open('" + path +
                   "')]; last = all_of[-1]\nfor d in all_of: assert " + query + ", d\"")
                      .c_str()) == 0;
}

// Judges JSON texts with Python's parser.
#pragma once

#include "support/files.h"

#include <cstdlib>

// `query` is an expression over the parsed document d, without double quotes.
inline bool json_file_holds(const std::string& path, const std::string& query) {
    return system(("python3 -c \"import json; d = json.load(open('" + path + "')); assert " + query + "\"")
                      .c_str()) == 0;
}

// The environment for what the game starts of the system's programs. Steam names libraries for the games that
// it starts, with which a compiler may not run.
#pragma once

#include <string_view>
#include <vector>

#include <unistd.h>

inline std::vector<char*> system_environment() {
    std::vector<char*> kept;
    for (char** entry = environ; *entry; entry++)
        if (!std::string_view(*entry).starts_with("LD_LIBRARY_PATH=")) kept.push_back(*entry);
    kept.push_back(nullptr);
    return kept;
}

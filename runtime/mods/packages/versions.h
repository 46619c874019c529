// Identifiers and version numbers of packages, and the constraints that other packages put on them.
#pragma once

#include "base/types.h"

#include <string>
#include <string_view>

// 1 to 96 lower-case letters, digits, '-', '.' and '_', with no '.' at either end: safe as a file name, too.
bool is_valid_mod_id(std::string_view id);

struct SemanticVersion {
    i64 major = 0, minor = 0, patch = 0; // mean nothing unless `valid`
    std::string prerelease;              // all that follows the first '-'
    bool valid = false;
};

SemanticVersion parse_semantic_version(std::string_view text);

// Below, at or above zero as `a` comes before, with or after `b`. What is no version is compared as text.
int compare_versions(const std::string& a, const std::string& b);

// "" and "*" take anything; then ">=", "<=", ">", "<", "^" (same major number); else the exact text.
bool version_satisfies(const std::string& version, const std::string& constraint);

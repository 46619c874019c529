// The order of version texts such as "v1.10" and "1.2.0-beta.3".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace cvf {

struct ParsedVersion {
    std::vector<long long> numbers;      // without zeros at the end; at least one
    std::vector<std::string> prerelease; // in lower case; empty: a final release
};

ParsedVersion ParseVersion(std::string_view text);
int CompareVersions(const std::string& a, const std::string& b); // -1: `a` is older; 0: the same
bool IsPrereleaseVersion(std::string_view text);

} // namespace cvf

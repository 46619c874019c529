// Reads version numbers and puts them in order: by number, never as text.
#include "mods/packages/versions.h"

#include <algorithm>
#include <charconv>
#include <tuple>

bool is_valid_mod_id(std::string_view id) {
    auto allowed = [](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') || letter == '-' ||
               letter == '.' || letter == '_';
    };
    return !id.empty() && id.size() <= 96 && id.front() != '.' && id.back() != '.' &&
           std::all_of(id.begin(), id.end(), allowed);
}

SemanticVersion parse_semantic_version(std::string_view text) {
    SemanticVersion version;
    size_t dash = text.find('-');
    if (dash != text.npos) version.prerelease = text.substr(dash + 1);
    text = text.substr(0, dash);
    const char *at = text.data(), *end = at + text.size();
    for (i64* number : {&version.major, &version.minor, &version.patch}) {
        if (number != &version.major && (at == end || *at++ != '.')) return version;
        auto [behind, error] = std::from_chars(at, end, *number);
        if (error != std::errc()) return version;
        at = behind;
    }
    version.valid = at == end;
    return version;
}

int compare_versions(const std::string& a, const std::string& b) {
    SemanticVersion left = parse_semantic_version(a), right = parse_semantic_version(b);
    if (!left.valid || !right.valid) return a.compare(b);
    // A release comes after its own prereleases.
    auto numbers = [](const SemanticVersion& v) {
        return std::tuple(v.major, v.minor, v.patch, v.prerelease.empty());
    };
    if (numbers(left) != numbers(right)) return numbers(left) < numbers(right) ? -1 : 1;
    return left.prerelease.compare(right.prerelease);
}

bool version_satisfies(const std::string& version, const std::string& constraint) {
    if (constraint.empty() || constraint == "*") return true;
    auto order = [&](size_t sign) { return compare_versions(version, constraint.substr(sign)); };
    if (constraint.starts_with(">=")) return order(2) >= 0;
    if (constraint.starts_with("<=")) return order(2) <= 0;
    if (constraint.starts_with(">")) return order(1) > 0;
    if (constraint.starts_with("<")) return order(1) < 0;
    if (!constraint.starts_with("^")) return version == constraint;
    SemanticVersion have = parse_semantic_version(version);
    SemanticVersion least = parse_semantic_version(std::string_view(constraint).substr(1));
    return have.valid && least.valid && have.major == least.major && order(1) >= 0;
}

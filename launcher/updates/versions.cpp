#include "updates/versions.h"

#include "base/letter_case.h"
#include "updates/file_list.h"

#include <algorithm>
#include <cstdlib>

namespace cvf {

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }
static bool IsNumber(const std::string& text) { return !text.empty() && IsDigit(text[0]); }
static long long ToNumber(const std::string& text) {
    return IsNumber(text) ? std::strtoll(text.c_str(), nullptr, 10) : 0;
}

static std::vector<long long> ParseNumbers(std::string_view core) {
    std::vector<long long> numbers;
    for (size_t start = 0, dot = 0; dot != core.npos; start = dot + 1) {
        dot = core.find('.', start);
        numbers.push_back(ToNumber(std::string(core.substr(start, dot - start))));
    }
    while (numbers.size() > 1 && numbers.back() == 0) numbers.pop_back();
    return numbers;
}

// "rc1" and "RC.1" are the same: a new word begins where letters turn into digits, too.
static std::vector<std::string> ParsePrerelease(const std::string& text) {
    enum Kind { Separator, Digit, Letter };
    std::vector<std::string> words;
    Kind last = Separator;
    for (const char c : text) {
        const Kind kind = IsDigit(c) ? Digit : c >= 'a' && c <= 'z' ? Letter : Separator;
        if (kind != Separator && kind != last) words.emplace_back();
        if (kind != Separator) words.back() += c;
        last = kind;
    }
    if (words.empty()) words.emplace_back("0");
    return words;
}

ParsedVersion ParseVersion(std::string_view text) {
    if (text.starts_with('v') || text.starts_with('V')) text.remove_prefix(1);
    text = text.substr(0, text.find('+')); // what follows tells of the build
    const size_t dash = text.find('-');
    ParsedVersion version = {ParseNumbers(text.substr(0, dash)), {}};
    if (dash != text.npos) version.prerelease = ParsePrerelease(ascii_lower(text.substr(dash + 1)));
    return version;
}

template <typename T> static int Compare(const T& a, const T& b) { return (a > b) - (a < b); }

static int CompareWords(const std::string& a, const std::string& b) {
    if (IsNumber(a) != IsNumber(b)) return IsNumber(a) ? -1 : 1;
    return IsNumber(a) ? Compare(ToNumber(a), ToNumber(b)) : Compare(a, b);
}

int CompareVersions(const std::string& a, const std::string& b) {
    ParsedVersion x = ParseVersion(a), y = ParseVersion(b);
    const size_t count = std::max(x.numbers.size(), y.numbers.size());
    x.numbers.resize(count);
    y.numbers.resize(count);
    if (x.numbers != y.numbers) return Compare(x.numbers, y.numbers);
    if (x.prerelease.empty() || y.prerelease.empty())
        return Compare(x.prerelease.empty(), y.prerelease.empty());
    for (size_t i = 0; i < std::min(x.prerelease.size(), y.prerelease.size()); i++)
        if (const int order = CompareWords(x.prerelease[i], y.prerelease[i])) return order;
    return Compare(x.prerelease.size(), y.prerelease.size());
}

bool IsPrereleaseVersion(std::string_view text) { return !ParseVersion(text).prerelease.empty(); }

} // namespace cvf

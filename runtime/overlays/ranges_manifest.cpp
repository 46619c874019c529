#include "overlays/ranges_manifest.h"

#include "base/checksums.h"
#include "base/file_content.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <fstream>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace {

constexpr size_t LINE_MAX_BYTES = 159, TEXT_MAX_BYTES = 128;
constexpr u32 WINDOW = 0x800000, SEGMENT_BITS = 0xE0000000;
constexpr std::string_view blanks = "\t\v\f\r ", provenance_mark = "# vantrel overlay provenance ",
                           digest_mark = "# vantrel overlay digest ";

bool known_segment(u64 segment) { return segment == 0 || segment == 0x80000000 || segment == 0xA0000000; }

// Hexadecimal numbers with at most so many digits each, and nothing behind them.
template <size_t N>
std::optional<std::array<u64, N>> fields(std::string_view text, const std::array<size_t, N>& digits) {
    std::array<u64, N> values{};
    for (size_t n = 0; n < N; n++) {
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        const std::string_view word = text.substr(0, text.find_first_of(blanks));
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), values[n], 16);
        if (word.empty() || word.size() > digits[n] || error != std::errc() ||
            end != word.data() + word.size())
            return {};
        text.remove_prefix(word.size());
    }
    if (text.find_first_not_of(blanks) != text.npos) return {};
    return values;
}

class Reader {
  public:
    bool line(std::string_view text) {
        const bool odd = std::ranges::any_of(text, [](char c) { return c == 0 || (u8)c >= 0x80; });
        if (text.size() > LINE_MAX_BYTES || odd || text.substr(0, text.find('\r')).size() > TEXT_MAX_BYTES)
            return false;
        if (text.starts_with(provenance_mark)) {
            provenance(text.substr(provenance_mark.size()));
            return true;
        }
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (text.empty() || (text.size() > 1 && blanks.find(text[1]) == blanks.npos)) return true;
        const std::string_view rest = text.substr(1);
        switch (text[0]) {
        case 'S': return segment(rest);
        case 'P': return pair(rest);
        case 'F': return function(rest);
        case 'R': return range(rest);
        default: return true;
        }
    }
    OverlayRangesManifest result;

  private:
    bool segment_given = false, provenance_given = false;

    void provenance(std::string_view text) {
        if (text.ends_with('\r')) text.remove_suffix(1);
        const i32 value = text == "hosted-v1" ? 1 : text == "orphan-v1" ? 2 : -1;
        result.provenance = provenance_given ? -1 : value;
        provenance_given = true;
    }
    bool segment(std::string_view text) {
        const auto values = fields<1>(text, {8});
        if (!values || segment_given || !result.entries.empty() || !known_segment((*values)[0])) return false;
        segment_given = true;
        result.segment = (u32)(*values)[0];
        return true;
    }
    bool pair(std::string_view text) {
        const auto values = fields<1>(text, {16});
        if (!values || result.has_pair) return false;
        result.has_pair = true;
        result.pair = (*values)[0];
        return true;
    }
    bool function(std::string_view text) {
        const auto values = fields<2>(text, {8, 8});
        if (!values) return false;
        result.entries.push_back({(u32)(*values)[0], (u32)(*values)[1], {}});
        return ((*values)[0] & SEGMENT_BITS) == result.segment;
    }
    bool range(std::string_view text) {
        const auto values = fields<2>(text, {8, 8});
        if (!values) return false;
        if (result.entries.empty()) return true;
        std::vector<NativeRange>& ranges = result.entries.back().ranges;
        if (ranges.size() == NATIVE_RANGES_MAX || !(*values)[1]) return false;
        ranges.push_back({(u32)(*values)[0], (u32)(*values)[1]});
        return true;
    }
};

u32 physical(u32 address) { return address & 0x1FFFFFFF; }

bool lies_in_its_ranges(const OverlayManifestEntry& entry) {
    const auto inside = [&](const NativeRange& r) {
        return physical(r.start) < WINDOW && WINDOW - physical(r.start) >= r.length;
    };
    const auto holds = [&](const NativeRange& r) {
        return physical(entry.address) - physical(r.start) < r.length;
    };
    return std::ranges::all_of(entry.ranges, inside) && std::ranges::any_of(entry.ranges, holds);
}

} // namespace

bool overlay_manifest_entry_valid(const OverlayManifestEntry& entry) {
    const u32 address = entry.address & 0x7FFFFF;
    if (entry.ranges.empty() || entry.ranges.size() > NATIVE_RANGES_MAX ||
        !known_segment(entry.address & SEGMENT_BITS) || entry.address & 0x1F800003)
        return false;
    bool holds_entry = false;
    for (size_t n = 0; n < entry.ranges.size(); n++) {
        const auto [start, length] = entry.ranges[n];
        const u32 at = start & 0x7FFFFF;
        if ((start & ~0x7FFFFFu) != 0x80000000 || start % 4 || length < 4 || length % 4 ||
            length > WINDOW - at)
            return false;
        for (size_t before = 0; before < n; before++) {
            const u32 other = entry.ranges[before].start & 0x7FFFFF;
            if (at < other + entry.ranges[before].length && other < at + length) return false;
        }
        holds_entry |= address >= at && address - at <= length - 4;
    }
    return holds_entry;
}

bool overlay_library_unchanged(const std::filesystem::path& library) {
    const std::string list = file_content(std::filesystem::path(library).replace_extension(".ranges"));
    if (!list.starts_with(digest_mark)) return true; // another compiler's
    const size_t end = list.find('\n');
    if (end == list.npos) return false;
    const std::string content = list.substr(end + 1) + file_content(library);
    return list.substr(digest_mark.size(), end - digest_mark.size()) ==
           sha256_of(content.data(), content.size());
}

OverlayRangesManifest overlay_manifest_read(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    Reader reader;
    for (std::string line; std::getline(file, line);)
        if (!reader.line(line)) return {};
    const std::vector<OverlayManifestEntry>& entries = reader.result.entries;
    if (entries.empty() || !overlay_manifest_entry_valid(entries.back())) return {};
    std::set<u32> addresses;
    for (const OverlayManifestEntry& entry : entries)
        if (entry.ranges.empty() || !lies_in_its_ranges(entry) ||
            !addresses.insert(physical(entry.address)).second)
            return {};
    return std::move(reader.result);
}

NativeCode native_code_of(const OverlayManifestEntry& entry) {
    NativeCode code{};
    for (const NativeRange& range : entry.ranges)
        code.ranges[code.range_count++] = {physical(range.start), range.length};
    code.crc = entry.crc;
    code.state = NATIVE_UNKNOWN;
    return code;
}

/*
 * Parses a list of files with digest, size and path, and compares a folder against it. Entries
 * stay in the order of the text, with an index by lower-case path beside them for lookups. Paths
 * that the keep list covers are left out of the comparison. For the rest, size is checked before
 * content, so that a digest is calculated only where the size already fits.
 */
#include "updates/file_list.h"

#include "base/letter_case.h"
#include "work/files.h"

#include "base/checksums.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <iterator>

namespace cvf {

namespace fs = std::filesystem;

void FileList::Add(FileListEntry entry) {
    // Has to run before the entry is added and its path moved away, as the current size is the
    // index it will get. For "Data/a.txt" followed by "data/A.txt" both entries are stored, but
    // the index keeps pointing to the first.
    places.try_emplace(ascii_lower(entry.path), entries.size());
    entries.push_back(std::move(entry));
}

const FileListEntry* FileList::Find(std::string_view path) const {
    const auto place = places.find(ascii_lower(path));
    return place == places.end() ? nullptr : &entries[place->second];
}

// Prefers the entry with exactly this spelling and falls back on the first that differs only in
// case. The slow search through all entries runs only when the indexed one is spelled differently.
const FileListEntry* FileList::FindWritten(std::string_view path) const {
    const FileListEntry* first = Find(path);
    if (!first || first->path == path) return first;
    const auto written = std::ranges::find(entries, path, &FileListEntry::path);
    return written == entries.end() ? first : &*written;
}

static bool IsDigest(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

// "digest size path"; answers what is wrong with it.
static std::string ParseEntry(std::string_view line, FileListEntry& entry) {
    const size_t first = line.find(' ');
    const size_t second = first == line.npos ? first : line.find(' ', first + 1);
    // Only the first two spaces separate fields, so a path may contain spaces itself.
    if (second == line.npos) return "not \"<sha256> <size> <path>\"";
    entry.sha256 = ascii_lower(line.substr(0, first));
    if (!IsDigest(entry.sha256)) return "not a sha256";
    const std::string_view size = line.substr(first + 1, second - first - 1);
    // Fifteen digits are at most 999999999999999, which fits into 64 bits, so the conversion below
    // needs no check of its own.
    if (size.empty() || size.size() > 15 || size.find_first_not_of("0123456789") != size.npos)
        return "not a size";
    std::from_chars(size.data(), size.data() + size.size(), entry.size);
    entry.path = line.substr(second + 1);
    return IsSafeRelativePath(entry.path) ? "" : "unsafe path " + entry.path;
}

// One faulty line rejects the whole list, while an empty text gives an empty list. Blank lines and
// comments are skipped but counted, so the number in the message is that of the line in the file.
std::optional<FileList> ParseFileList(std::string_view text, std::string* error) {
    static const std::string_view byte_order_mark = "\xEF\xBB\xBF", version_word = "version ";
    FileList list;
    for (int number = 1; !text.empty(); number++) {
        // A last line without a newline ends at the text's end; the second minimum then keeps the
        // removal from going past it.
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (number == 1 && line.starts_with(byte_order_mark)) line.remove_prefix(byte_order_mark.size());
        if (line.empty() || line[0] == '#') continue;
        // If there are several version lines, the last one counts.
        if (line.starts_with(version_word)) {
            list.version = line.substr(version_word.size());
            continue;
        }
        FileListEntry entry;
        const std::string fault = ParseEntry(line, entry);
        if (!fault.empty()) {
            if (error) *error = "line " + std::to_string(number) + ": " + fault;
            return {};
        }
        list.Add(std::move(entry));
    }
    return list;
}

std::optional<FileList> ReadFileList(const fs::path& path, std::string* error) {
    std::error_code failure;
    std::ifstream file;
    if (fs::is_regular_file(path, failure)) file.open(path, std::ios::binary); // a pipe would keep us waiting
    const bool is_open = file.is_open();
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // An empty file opens and reads without error, so it is parsed as an empty list and not
    // reported as unreadable.
    if (is_open && !file.bad()) return ParseFileList(text, error);
    if (error) *error = "cannot read";
    return {};
}

void KeepList::Add(std::string path) {
    // Brings an entry into the form that Covers compares with: ".\Saves\" becomes "./saves/" and
    // in the end "saves".
    path = ascii_lower(path);
    std::ranges::replace(path, '\\', '/');
    while (path.starts_with("./")) path.erase(0, 2);
    while (path.ends_with('/')) path.pop_back();
    // What consisted only of "./" or slashes is empty by now and is dropped.
    if (!path.empty()) entries.push_back(std::move(path));
}

bool KeepList::Covers(std::string_view path) const {
    const std::string lower = ascii_lower(path);
    return std::ranges::any_of(entries, [&](const std::string& entry) {
        // A match has to end where a name ends: "saves" covers "saves" and "saves/a.dat", but not
        // "saves2/a.dat".
        return lower.starts_with(entry) && (lower.size() == entry.size() || lower[entry.size()] == '/');
    });
}

// Relative paths are taken as they are; absolute ones are rewritten relative to the folder, and
// those outside it are dropped.
KeepList MakeKeepList(const std::vector<std::string>& paths, const fs::path& folder) {
    KeepList keep;
    std::error_code error;
    // Links are resolved in the root as in each absolute path below, because the relative path
    // between them is found by comparing text alone.
    const fs::path root = fs::weakly_canonical(fs::absolute(folder, error), error);
    for (const std::string& path : paths) {
        if (!fs::path(path).has_root_directory()) {
            keep.Add(path);
            continue;
        }
        const fs::path inside = fs::weakly_canonical(path, error).lexically_relative(root);
        // With the root /games/cvf, "/games/cvf/mods" gives "mods" and is added. "/games/other"
        // gives "../other" and is left out, as is the root itself, which gives ".".
        if (!error && !inside.empty() && inside != "." && *inside.begin() != "..") keep.Add(inside.string());
    }
    return keep;
}

bool MatchesEntry(const fs::path& file, const FileListEntry& entry, uint64_t hash_limit) {
    std::error_code error;
    if (!fs::is_regular_file(file, error) || fs::file_size(file, error) != entry.size || error) return false;
    // Above the limit the matching size is enough. With a limit of 1000, a file of 1000 bytes is
    // still hashed and one of 1001 isn't.
    return entry.size > hash_limit || sha256_of_file(file) == entry.sha256;
}

// Answers the paths as the list spells them and in its order. A missing file counts as changed,
// since MatchesEntry is false for it.
std::vector<std::string> ChangedFiles(const fs::path& folder, const FileList& list, const KeepList& keep,
                                      uint64_t hash_limit) {
    std::vector<std::string> changed;
    for (const FileListEntry& entry : list.Entries())
        if (!keep.Covers(entry.path) && !MatchesEntry(folder / entry.path, entry, hash_limit))
            changed.push_back(entry.path);
    return changed;
}

} // namespace cvf

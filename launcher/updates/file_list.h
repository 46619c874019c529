// An update's lists of files: what belongs to a version, with size and digest, and how a folder
// compares with that. Paths are relative, with "/" between folders; letter case of a to z doesn't count
// when they are compared.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace cvf {

struct FileListEntry {
    std::string path; // as written; never leads out of the folder
    uint64_t size = 0;
    std::string sha256; // 64 lower-case digits
};

class FileList {
  public:
    std::string version;

    void Add(FileListEntry entry);
    const std::vector<FileListEntry>& Entries() const { return entries; }
    const FileListEntry* Find(std::string_view path) const; // the first of that path, or null
    // Two files may differ in letter case only: the one that is written like this, else as above.
    const FileListEntry* FindWritten(std::string_view path) const;

  private:
    std::vector<FileListEntry> entries;
    std::unordered_map<std::string, size_t> places; // by path in lower case
};

// Files and folders, with all below them, that no update touches.
class KeepList {
  public:
    void Add(std::string path);
    bool Covers(std::string_view path) const;

  private:
    std::vector<std::string> entries;
};

// Nothing when a line is wrong or the file can't be read; `error` then says why.
std::optional<FileList> ParseFileList(std::string_view text, std::string* error = nullptr);
std::optional<FileList> ReadFileList(const std::filesystem::path& path, std::string* error = nullptr);

// Relative paths count as they are, absolute ones when they lie in the folder.
KeepList MakeKeepList(const std::vector<std::string>& paths, const std::filesystem::path& folder);

// Whether a file is the one of the entry. Above `hash_limit` bytes its size is enough.
bool MatchesEntry(const std::filesystem::path& file, const FileListEntry& entry,
                  uint64_t hash_limit = UINT64_MAX);

// The listed files that are missing in the folder or differ from the list, in its order.
std::vector<std::string> ChangedFiles(const std::filesystem::path& folder, const FileList& list,
                                      const KeepList& keep, uint64_t hash_limit = UINT64_MAX);

} // namespace cvf

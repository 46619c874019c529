// An Xbox 360 content package: a small file system of 4096-byte blocks, chained and checked by tables of
// hashes that lie between them. Nothing in the file is believed before it has been tested.
#pragma once

#include "other_launchers/ported_games/sha1.h"

#include <array>
#include <cstdint>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace cvf::stfs {

struct StfsEntry {
    std::string name;
    std::string full_path; // from the package's root, with "/"
    bool is_directory;
    uint32_t start_block;
    uint16_t parent; // index of the folder's entry; 0xFFFF: the root
    uint32_t size;   // bytes
};

// Every operation that can fail answers false and tells why in `error`, if there is one.
class StfsPackage {
  public:
    // Told the entry that is being written and the bytes of all entries; false cancels.
    using Progress = std::function<bool(const StfsEntry&, uint64_t done, uint64_t total)>;

    bool Open(const std::string& path, std::string* error);
    bool ExtractAll(const std::string& destination, const Progress& progress, std::string* error);
    bool ExtractEntry(const StfsEntry& entry, const std::string& output, std::string* error);
    bool ReadFile(const StfsEntry& entry, std::vector<uint8_t>& content, std::string* error);
    void Close();

    const std::vector<StfsEntry>& Entries() const { return entries; }
    const StfsEntry* FindEntry(std::string_view full_path) const; // null when there is none
    uint64_t TotalFileBytes() const;
    uint32_t TitleId() const { return title_id; }
    const std::string& DisplayName() const { return display_name; }

  private:
    using Block = std::array<uint8_t, 4096>;
    // Takes the next bytes of a file; answers why it can't go on.
    using Sink = std::function<std::string(const uint8_t* data, size_t length)>;

    std::string ReadHeader();
    std::string ReadFileTable();
    std::string ReadTableBlock(const Block& block);
    std::string NameEntries();
    std::string NameEntry(size_t entry, std::vector<int>& states);

    bool ReadAt(uint64_t offset, uint8_t* buffer, size_t length);
    uint64_t DataBlockOffset(uint32_t block) const;
    uint32_t HashTableBlock(uint32_t block, int level) const;
    const Block* HashTable(uint32_t block, int level);
    bool ReadDataBlock(uint32_t block, Block& content);
    bool NextBlock(uint32_t block, uint32_t& next);

    std::string ReadChain(const StfsEntry& entry, const Sink& sink);
    std::string ExtractFile(const StfsEntry& entry, const std::string& output,
                            const std::function<bool(uint64_t)>& progress);
    std::string ExtractEntries(const std::string& root, const Progress& progress);

    std::ifstream file;
    uint64_t package_size = 0;
    uint32_t title_id = 0;
    std::string display_name;
    uint32_t file_table_blocks = 0, first_file_table_block = 0, allocated_blocks = 0;
    uint32_t table_copies = 1;    // each table of hashes lies there once or twice
    bool top_second_copy = false; // which one of the highest table counts
    Sha1Digest top_hash = {};     // of that table
    uint64_t first_table = 0;     // offset; blocks are counted from here
    std::vector<StfsEntry> entries;
    std::unordered_map<uint64_t, Block> tables; // those read so far, by their offset
};

// False when a part of the path is a link already, through which files would land elsewhere.
bool IsSafeExtractionPath(const std::string& root, std::string_view relative);

} // namespace cvf::stfs

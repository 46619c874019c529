#include "other_launchers/ported_games/stfs_package.h"

#include "other_launchers/ported_games/console_numbers.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <unordered_set>

namespace cvf::stfs {

namespace fs = std::filesystem;

static const size_t header_size = 0x971A, block_size = 4096, entry_size = 64, hash_entry_size = 24;
static const uint32_t no_block = 0xFFFFFF, no_parent = 0xFFFF;
static const uint32_t hashes[3] = {170, 170 * 170,
                                   170 * 170 * 170}; // data blocks below one table of each level
static const size_t write_size = 1 << 20;

static bool Answer(const std::string& failure, std::string* error) {
    if (!failure.empty() && error) *error = failure;
    return failure.empty();
}

void StfsPackage::Close() {
    file.close();
    file.clear();
    package_size = 0;
    entries.clear();
    tables.clear();
}

bool StfsPackage::Open(const std::string& path, std::string* error) {
    Close();
    file.open(path, std::ios::binary);
    std::string failure;
    if (!file) failure = "Failed to open file: " + path;
    if (failure.empty()) failure = ReadHeader();
    if (failure.empty()) failure = ReadFileTable();
    if (failure.empty()) failure = NameEntries();
    if (!failure.empty()) Close();
    return Answer(failure, error);
}

// One slot for each of 18 languages, 64 units of UTF-16 each; the first that says something counts.
static std::string ReadDisplayName(const uint8_t* slots) {
    std::string name;
    for (int slot = 0; slot < 18 && name.empty(); slot++)
        for (int i = 0; i < 64; i++) {
            const uint32_t unit = BigEndian(slots + slot * 128 + i * 2, 2);
            if (!unit) break;
            if (unit < 0x80) {
                name += (char)unit;
                continue;
            }
            name += unit < 0x800 ? (char)(0xC0 | unit >> 6) : (char)(0xE0 | unit >> 12);
            if (unit >= 0x800) name += (char)(0x80 | (unit >> 6 & 0x3F));
            name += (char)(0x80 | (unit & 0x3F));
        }
    return name;
}

std::string StfsPackage::ReadHeader() {
    file.seekg(0, std::ios::end);
    const std::streamoff end = file.tellg();
    if (end < 0) return "Failed to determine package size";
    package_size = (uint64_t)end;
    std::vector<uint8_t> header(header_size);
    if (!ReadAt(0, header.data(), header_size)) return "Failed to read header (too short)";
    const std::string magic(header.begin(), header.begin() + 4);
    if (magic != "CON " && magic != "LIVE" && magic != "PIRS")
        return "Not an STFS package (magic: " + magic + ")";
    if (BigEndian(&header[0x3A9], 4) != 0) return "SVOD packages are not supported";
    const uint32_t size = BigEndian(&header[0x340], 4);
    title_id = BigEndian(&header[0x360], 4);
    table_copies = header[0x37B] & 1 ? 1 : 2;
    top_second_copy = header[0x37B] & 2;
    file_table_blocks = LittleEndian(&header[0x37C], 2);
    first_file_table_block = LittleEndian(&header[0x37E], 3);
    std::copy_n(&header[0x381], top_hash.size(), top_hash.begin());
    allocated_blocks = BigEndian(&header[0x395], 4);
    display_name = ReadDisplayName(&header[0x411]);
    first_table = ((uint64_t)size + block_size - 1) / block_size * block_size;
    const bool fits = size >= header_size && first_table <= package_size && allocated_blocks <= no_block &&
                      allocated_blocks <= package_size / block_size && file_table_blocks <= allocated_blocks;
    return fits ? "" : "Invalid package bounds";
}

std::string StfsPackage::ReadFileTable() {
    std::unordered_set<uint32_t> visited;
    uint32_t block = first_file_table_block;
    for (uint32_t i = 0; i < file_table_blocks; i++) {
        Block content;
        uint32_t next;
        if (!visited.insert(block).second || !ReadDataBlock(block, content) || !NextBlock(block, next))
            return "Invalid or truncated file-table chain";
        const std::string failure = ReadTableBlock(content);
        if (!failure.empty()) return failure;
        block = next;
    }
    return visited.contains(block) ? "Invalid or truncated file-table chain" : "";
}

std::string StfsPackage::ReadTableBlock(const Block& block) {
    for (size_t at = 0; at < block_size && block[at]; at += entry_size) {
        const uint8_t* entry = &block[at];
        const size_t length = entry[0x28] & 0x3F;
        if (length < 1 || length > 40) return "Invalid file name length";
        const std::string name(entry, entry + length);
        if (name == "." || name == ".." || name.find_first_of(std::string_view("/\\:\0", 4)) != name.npos)
            return "Unsafe package file name";
        entries.push_back({name, "", (entry[0x28] & 0x80) != 0, LittleEndian(entry + 0x2F, 3),
                           (uint16_t)BigEndian(entry + 0x32, 2), BigEndian(entry + 0x34, 4)});
    }
    return "";
}

enum EntryStates { Unnamed, InProgress, Named };

std::string StfsPackage::NameEntries() {
    std::vector<int> states(entries.size(), Unnamed);
    for (size_t i = 0; i < entries.size(); i++) {
        const std::string failure = NameEntry(i, states);
        if (!failure.empty()) return failure;
    }
    std::unordered_set<std::string_view> paths;
    for (const StfsEntry& entry : entries)
        if (!paths.insert(entry.full_path).second) return "Duplicate or overlong package path";
    return "";
}

std::string StfsPackage::NameEntry(size_t index, std::vector<int>& states) {
    std::vector<size_t> upwards;
    std::string path;
    for (size_t at = index; states[at] != Named; at = entries[at].parent) {
        if (states[at] == InProgress) return "Cyclic package directory parents";
        states[at] = InProgress;
        upwards.push_back(at);
        const uint32_t parent = entries[at].parent;
        if (parent == no_parent) break;
        if (parent >= entries.size() || !entries[parent].is_directory)
            return "Invalid package directory parent";
        if (states[parent] == Named) path = entries[parent].full_path;
    }
    for (; !upwards.empty(); upwards.pop_back()) {
        StfsEntry& entry = entries[upwards.back()];
        path += (path.empty() ? "" : "/") + entry.name;
        if (path.size() > 4096) return "Duplicate or overlong package path";
        entry.full_path = path;
        states[upwards.back()] = Named;
    }
    return "";
}

bool StfsPackage::ReadAt(uint64_t offset, uint8_t* buffer, size_t length) {
    if (offset > package_size || length > package_size - offset) return false;
    file.clear();
    file.seekg((std::streamoff)offset);
    return (bool)file.read((char*)buffer, (std::streamsize)length);
}

// The tables of each level lie before the data blocks that they are about.
uint64_t StfsPackage::DataBlockOffset(uint32_t block) const {
    uint64_t position = block + table_copies * (uint64_t)((block + hashes[0]) / hashes[0]);
    if (block >= hashes[0]) position += table_copies * (uint64_t)((block + hashes[1]) / hashes[1]);
    if (block >= hashes[1]) position += table_copies * (uint64_t)((block + hashes[2]) / hashes[2]);
    return first_table + block_size * position;
}

uint32_t StfsPackage::HashTableBlock(uint32_t block, int level) const {
    const uint32_t first_step = hashes[0] + table_copies, second_step = hashes[1] + 171 * table_copies;
    const uint32_t group = block / hashes[1];
    if (level == 0 && block < hashes[0]) return 0;
    if (level == 0)
        return block / hashes[0] * first_step + (group + 1) * table_copies + (group ? table_copies : 0);
    if (level == 1) return group ? group * second_step + table_copies : first_step;
    return second_step;
}

// The table's copy that counts, if it has the hash that the table above it (or the header) gives.
const StfsPackage::Block* StfsPackage::HashTable(uint32_t block, int level) {
    bool second_copy = top_second_copy;
    const uint8_t* hash = top_hash.data();
    const bool is_top = level == 2 || allocated_blocks <= hashes[level];
    if (!is_top) {
        const Block* above = HashTable(block, level + 1);
        if (!above) return nullptr;
        const uint8_t* entry = &(*above)[block / hashes[level] % 170 * hash_entry_size];
        hash = entry;
        second_copy = entry[20] & 0x40;
    }
    const uint64_t offset = first_table + block_size * (uint64_t)HashTableBlock(block, level) +
                            (second_copy && table_copies == 2 ? block_size : 0);
    const auto known = tables.find(offset);
    if (known != tables.end()) return &known->second;
    Block table;
    if (!ReadAt(offset, table.data(), block_size)) return nullptr;
    const Sha1Digest digest = Sha1(table.data(), block_size);
    if (!std::equal(digest.begin(), digest.end(), hash)) return nullptr;
    return &tables.emplace(offset, table).first->second;
}

bool StfsPackage::ReadDataBlock(uint32_t block, Block& content) {
    if (block >= allocated_blocks || !ReadAt(DataBlockOffset(block), content.data(), block_size))
        return false;
    const Block* table = HashTable(block, 0);
    const Sha1Digest digest = Sha1(content.data(), block_size);
    return table && std::equal(digest.begin(), digest.end(), &(*table)[block % 170 * hash_entry_size]);
}

bool StfsPackage::NextBlock(uint32_t block, uint32_t& next) {
    const Block* table = block < allocated_blocks ? HashTable(block, 0) : nullptr;
    if (!table) return false;
    next = BigEndian(&(*table)[block % 170 * hash_entry_size + 21], 3);
    return next < allocated_blocks || next == no_block;
}

std::string StfsPackage::ReadChain(const StfsEntry& entry, const Sink& sink) {
    if (entry.size > package_size) return "File size exceeds package size";
    std::unordered_set<uint32_t> visited;
    Block content;
    uint32_t block = entry.start_block;
    for (size_t left = entry.size; left;) {
        if (!visited.insert(block).second || !ReadDataBlock(block, content))
            return "Invalid or truncated data chain for " + entry.full_path;
        if (!NextBlock(block, block) || visited.contains(block))
            return "Invalid data chain for " + entry.full_path;
        const size_t length = std::min(left, block_size);
        const std::string failure = sink(content.data(), length);
        if (!failure.empty()) return failure;
        left -= length;
    }
    return "";
}

bool StfsPackage::ReadFile(const StfsEntry& entry, std::vector<uint8_t>& content, std::string* error) {
    content.clear();
    return Answer(ReadChain(entry,
                            [&](const uint8_t* data, size_t length) {
                                content.insert(content.end(), data, data + length);
                                return "";
                            }),
                  error);
}

std::string StfsPackage::ExtractFile(const StfsEntry& entry, const std::string& output,
                                     const std::function<bool(uint64_t)>& progress) {
    const std::string unfinished = output + ".tmp", cannot_write = "Failed to write " + output;
    std::ofstream target(unfinished, std::ios::binary);
    if (!target) return cannot_write;
    std::vector<uint8_t> buffer;
    buffer.reserve(write_size);
    uint64_t written = 0;
    std::string failure = ReadChain(entry, [&](const uint8_t* data, size_t length) -> std::string {
        buffer.insert(buffer.end(), data, data + length);
        if (buffer.size() < write_size && written + buffer.size() < entry.size) return "";
        if (!target.write((const char*)buffer.data(), (std::streamsize)buffer.size())) return cannot_write;
        written += buffer.size();
        buffer.clear();
        return progress && !progress(written) ? "Cancelled" : "";
    });
    target.close();
    if (failure.empty() && !target) failure = cannot_write;
    std::error_code error;
    if (failure.empty()) {
        fs::rename(unfinished, output, error);
        if (error) failure = cannot_write;
    }
    if (!failure.empty()) fs::remove(unfinished, error);
    return failure;
}

bool StfsPackage::ExtractEntry(const StfsEntry& entry, const std::string& output, std::string* error) {
    return Answer(entry.is_directory ? entry.full_path + " is a directory" : ExtractFile(entry, output, {}),
                  error);
}

const StfsEntry* StfsPackage::FindEntry(std::string_view full_path) const {
    const auto found = std::find_if(entries.begin(), entries.end(),
                                    [&](const StfsEntry& entry) { return entry.full_path == full_path; });
    return found == entries.end() ? nullptr : &*found;
}

uint64_t StfsPackage::TotalFileBytes() const {
    uint64_t total = 0;
    for (const StfsEntry& entry : entries)
        if (!entry.is_directory) total += entry.size;
    return total;
}

bool IsSafeExtractionPath(const std::string& root, std::string_view relative) {
    fs::path path = root;
    for (const fs::path& part : fs::path(relative)) {
        path /= part;
        std::error_code error;
        const fs::file_type type = fs::symlink_status(path, error).type();
        if (type == fs::file_type::symlink || (error && type != fs::file_type::not_found)) return false;
    }
    return true;
}

std::string StfsPackage::ExtractEntries(const std::string& root, const Progress& progress) {
    const uint64_t total = TotalFileBytes();
    uint64_t done = 0;
    for (const StfsEntry& entry : entries) {
        if (progress && !progress(entry, done, total)) return "Cancelled";
        const fs::path target = fs::path(root) / entry.full_path;
        std::error_code error;
        fs::create_directories(entry.is_directory ? target : target.parent_path(), error);
        if (error) return "Failed to create directory: " + error.message();
        if (entry.is_directory) continue;
        const std::string failure = ExtractFile(entry, target.string(), [&](uint64_t written) {
            return !progress || progress(entry, done + written, total);
        });
        if (!failure.empty()) return failure;
        done += entry.size;
    }
    return "";
}

bool StfsPackage::ExtractAll(const std::string& destination, const Progress& progress, std::string* error) {
    std::error_code system;
    fs::create_directories(destination, system);
    if (system) return Answer("Failed to create " + destination + ": " + system.message(), error);
    const std::string root = fs::canonical(destination, system).string();
    if (system) return Answer("Invalid extraction directory: " + system.message(), error);
    if (TotalFileBytes() > package_size) // files that share their blocks could fill any disk
        return Answer("File size exceeds package size", error);
    for (const StfsEntry& entry : entries)
        if (!IsSafeExtractionPath(root, entry.full_path))
            return Answer("Unsafe extraction path: " + entry.full_path, error);
    return Answer(ExtractEntries(root, progress), error);
}

} // namespace cvf::stfs

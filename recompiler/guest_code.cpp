#include "guest_code.h"

#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <stdexcept>

const Segment* GuestCode::segment_at(u32 pc) const {
    for (const Segment& segment : segments)
        if (segment.holds(pc)) return &segment;
    return nullptr;
}

u32 GuestCode::run_address(u32 pointer) const {
    if (pointer >= 0xC0000000) return 0;
    for (const Segment& segment : segments) {
        const u32 offset = physical(pointer) - physical(segment.run);
        if (offset < segment.bytes()) return segment.run + offset;
    }
    return 0;
}

u32 GuestCode::word(u32 pc) const {
    const Segment* const segment = segment_at(pc);
    return segment->words[(pc - segment->run) / 4];
}

u32 GuestCode::image_address(u32 pc) const {
    const Segment* const segment = segment_at(pc);
    return segment->image + (pc - segment->run);
}

u32 GuestCode::key(u32 pc) const {
    const Segment* const segment = segment_at(pc);
    return segment->key + (pc - segment->run);
}

const AddressRange* GuestCode::patch_at(u32 pc) const {
    for (const AddressRange& range : patched)
        if (range.holds(pc)) return &range;
    return nullptr;
}

std::vector<u32> words_of(std::span<const u8> bytes) {
    std::vector<u32> words(bytes.size() / 4);
    for (size_t i = 0; i < words.size(); i++)
        words[i] =
            bytes[4 * i] | bytes[4 * i + 1] << 8 | bytes[4 * i + 2] << 16 | (u32)bytes[4 * i + 3] << 24;
    return words;
}

std::vector<u8> read_whole_file(const std::string& path, size_t limit) {
    if (!std::filesystem::is_regular_file(path))
        throw std::runtime_error(fmt::format("{}: not a file", path));
    const auto size = std::filesystem::file_size(path);
    if (size > limit) throw std::runtime_error(fmt::format("{}: {} bytes are too many", path, size));
    std::vector<u8> bytes(size);
    std::ifstream file(path, std::ios::binary);
    if (!file.read((char*)bytes.data(), (std::streamsize)size))
        throw std::runtime_error(fmt::format("{}: cannot read", path));
    return bytes;
}

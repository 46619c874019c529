/*
 * Reads the bytes into a tree of nodes and writes such a tree back. Reader and writer call
 * themselves for nested maps and choose the form of a value by the node's type. The small readers
 * share one position, which moves on only when a value was there in full. Lookup ignores case,
 * while keys keep the spelling they were read with.
 */
#include "steam/vdf.h"

#include <algorithm>

namespace cvf::hub {

static bool TakeText(std::string_view bytes, size_t& position, std::string& text) {
    const size_t end = bytes.find('\0', position);
    if (end == std::string_view::npos) return false;
    text = bytes.substr(position, end - position);
    position = end + 1;
    return true;
}

static bool TakeBytes(std::string_view bytes, size_t& position, size_t count, std::string& raw) {
    // Subtracting can't wrap, since the position never passes the end, and it avoids a sum that
    // could overflow.
    if (bytes.size() - position < count) return false;
    raw = bytes.substr(position, count);
    position += count;
    return true;
}

static bool TakeInteger(std::string_view bytes, size_t& position, int32_t& number) {
    std::string raw;
    if (!TakeBytes(bytes, position, 4, raw)) return false;
    uint32_t value = 0;
    // The lowest byte comes first in the file, so the loop starts at the last: 01 02 00 00 gives
    // 0x0201, which is 513. The cast keeps a byte from 0x80 up from being extended with its sign.
    for (int i = 3; i >= 0; i--) value = value << 8 | (uint8_t)raw[(size_t)i];
    number = (int32_t)value;
    return true;
}

static bool TakeValue(std::string_view bytes, size_t& position, VdfNode& node, int level) {
    switch (node.type) {
    case VdfMap: return ReadVdf(bytes, position, node.children, level + 1);
    case VdfString: return TakeText(bytes, position, node.text);
    case VdfInteger: return TakeInteger(bytes, position, node.number);
    case VdfRaw4: return TakeBytes(bytes, position, 4, node.raw);
    case VdfRaw8: return TakeBytes(bytes, position, 8, node.raw);
    // The length of an unknown type isn't known either, so nothing behind it could be read.
    default: return false;
    }
}

bool ReadVdf(std::string_view bytes, size_t& position, std::vector<VdfNode>& list, int level) {
    // Also bounds the recursion, so a damaged file can't use up the stack.
    if (level > vdf_levels) return false;
    while (position < bytes.size()) {
        const auto type = (uint8_t)bytes[position++];
        if (type == VdfEnd) return true;
        VdfNode& node = list.emplace_back();
        node.type = type;
        if (!TakeText(bytes, position, node.key) || !TakeValue(bytes, position, node, level)) return false;
    }
    // The bytes ran out before the list's end mark.
    return false;
}

void WriteVdf(const std::vector<VdfNode>& list, std::string& bytes) {
    for (const VdfNode& node : list) {
        bytes += (char)node.type;
        bytes.append(node.key) += '\0';
        switch (node.type) {
        case VdfMap: WriteVdf(node.children, bytes); break;
        case VdfString: bytes.append(node.text) += '\0'; break;
        case VdfInteger:
            for (int shift = 0; shift < 32; shift += 8) bytes += (char)((uint32_t)node.number >> shift);
            break;
        // The two raw types are written as they were read, without being interpreted.
        default: bytes += node.raw;
        }
    }
    // Each list gets its end mark, the outermost too, as ReadVdf expects.
    bytes += (char)VdfEnd;
}

bool SameKey(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? (char)(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char x, char y) { return lower(x) == lower(y); });
}

VdfNode* FindVdf(std::vector<VdfNode>& list, std::string_view key) {
    const auto found =
        std::find_if(list.begin(), list.end(), [&](const VdfNode& node) { return SameKey(node.key, key); });
    // Points into the list, so it holds only until the list is changed in size.
    return found == list.end() ? nullptr : &*found;
}

void SetVdfString(std::vector<VdfNode>& list, const std::string& key, const std::string& text) {
    VdfNode* node = FindVdf(list, key);
    if (!node) {
        node = &list.emplace_back();
        node->key = key;
    }
    // A node of another type becomes a string here. What its other fields held is no longer
    // written, since WriteVdf goes by the type.
    node->type = VdfString;
    node->text = text;
}

} // namespace cvf::hub

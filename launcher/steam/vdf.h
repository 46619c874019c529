// Steam's binary key-value files. A list of nodes ends with the byte 8; each node is a type, a key that ends
// with 0, and a value. What was read is written back byte for byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace cvf::hub {

enum VdfType : uint8_t { VdfMap = 0, VdfString = 1, VdfInteger = 2, VdfRaw4 = 3, VdfRaw8 = 7, VdfEnd = 8 };

struct VdfNode {
    uint8_t type = VdfMap;
    std::string key = {};
    std::string text = {}; // of a string
    int32_t number = 0;    // of an integer
    std::string raw = {};  // the bytes of the other two
    std::vector<VdfNode> children = {};
};

const int vdf_levels = 64; // a list nested deeper is damage

// One list from `position` on, which moves behind it. False for what is damaged.
bool ReadVdf(std::string_view bytes, size_t& position, std::vector<VdfNode>& list, int level = 1);
void WriteVdf(const std::vector<VdfNode>& list, std::string& bytes);

// Keys are compared without regard to case, here and in Steam.
bool SameKey(std::string_view a, std::string_view b);
VdfNode* FindVdf(std::vector<VdfNode>& list, std::string_view key); // the first, or null
void SetVdfString(std::vector<VdfNode>& list, const std::string& key, const std::string& text);

} // namespace cvf::hub

// Reads the JSON documents that servers answer with into a tree. Members keep their order and duplicates.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace cvf {

enum class JsonKind : int32_t { Null, Bool, Number, String, Array, Object };

struct JsonMember;

struct JsonValue {
    JsonKind kind = JsonKind::Null;
    bool boolean = false;
    double number = 0;
    std::string text; // UTF-8
    std::vector<JsonValue> items;
    std::vector<JsonMember> members;
};

struct JsonMember {
    std::string key;
    JsonValue value;
};

struct JsonCursor {
    size_t length;
    const char* data;
    size_t pos = 0;
};

// The whole of a text; false when it is no JSON document, or nested more than 64 levels deep.
bool ParseJson(std::string_view text, JsonValue* out);

bool ParseJsonValue(JsonCursor& cursor, JsonValue* out, int depth); // the outermost has depth 0
bool ParseJsonString(JsonCursor& cursor, std::string* out);         // appends to `out`

// The first member with the key, or null. Its text, which is empty for another kind of value.
const JsonValue* FindJsonMember(const std::vector<JsonMember>& members, std::string_view key);
std::string JsonMemberString(const std::vector<JsonMember>& members, std::string_view key);

} // namespace cvf

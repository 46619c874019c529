// Documents as servers send them, whole and broken.
#include "work/json.h"

#include <gtest/gtest.h>

using namespace cvf;

// The tree written out again, in a form of our own that shows kinds, order and duplicates.
static std::string Show(const JsonValue& value) {
    std::string text;
    switch (value.kind) {
    case JsonKind::Null: return "null";
    case JsonKind::Bool: return value.boolean ? "yes" : "no";
    case JsonKind::Number: return std::to_string(value.number);
    case JsonKind::String: return "<" + value.text + ">";
    case JsonKind::Array:
        for (const JsonValue& item : value.items) text += Show(item) + ";";
        return "[" + text + "]";
    case JsonKind::Object:
        for (const JsonMember& member : value.members) text += member.key + "=" + Show(member.value) + ";";
        return "{" + text + "}";
    }
    return "?";
}

TEST(Json, ReadsWholeDocumentsOnly) {
    const std::string deep(65, '['), ends(65, ']');
    const struct {
        std::string text, tree; // an empty tree: refused
    } cases[] = {
        {R"( {"a" : 1, "b":[true,false,null , -2.5e1], "a":"x"} )",
         "{a=1.000000;b=[yes;no;null;-25.000000;];a=<x>;}"},
        {"[ ]", "[]"},
        {"{ }", "{}"},
        {R"("\b\f\n\r\t\"\/\\\x\u00e9\uD83D\uDE00\ud83d")",
         "<\b\f\n\r\t\"/\\x\xC3\xA9\xF0\x9F\x98\x80\xED\xA0\xBD>"},
        {R"("\ud83d\u0041")", "<\xED\xA0\xBD"
                              "A>"},
        {"1e400", "inf"},
        {"[" + deep + ends + "]", ""},
        {"[1,]", ""},
        {"[1 2]", ""},
        {"{\"a\"}", ""},
        {"{\"a\":}", ""},
        {"{a:1}", ""},
        {"truex", ""},
        {"nul", ""},
        {"", ""},
        {" ", ""},
        {"\"open", ""},
        {"\"\\", ""},
        {"\"\\u12", ""},
        {"\"\\u12g4\"", ""},
        {"[1", ""},
        {"{\"a\":1", ""},
        {"<html>", ""},
        {std::string("[\0]", 3), ""},
        {"1 1", ""},
    };
    for (const auto& each : cases) {
        JsonValue value;
        const bool read = ParseJson(each.text, &value);
        EXPECT_EQ(read ? Show(value) : "", each.tree) << each.text;
    }
    JsonValue value;
    EXPECT_TRUE(ParseJson(deep + ends, &value));
    value = {};
    ASSERT_TRUE(ParseJson(R"({"n":1,"s":"first","s":"second"})", &value));
    EXPECT_EQ(JsonMemberString(value.members, "s"), "first");
    EXPECT_EQ(JsonMemberString(value.members, "n") + JsonMemberString(value.members, "none"), "");
}

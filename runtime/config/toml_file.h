// The one way TOML files enter the program: game descriptions, settings, mod manifests and translations.
// Small typed look-ups for the readers stand beside it.
#pragma once

#include "base/letter_case.h"
#include "base/types.h"

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include <toml.hpp>

// What was read is not a TOML document; any other failure means that the file could not be read at all.
struct TomlSyntaxError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Throws TomlSyntaxError, or std::runtime_error when `path` is no readable regular file of a sane size.
toml::value read_toml_file(const std::filesystem::path& path, u64 max_bytes = 8 << 20);

// The same for a text, which errors call `name`. Throws TomlSyntaxError.
toml::value parse_toml_text(std::string text, const std::string& name);

// Hexadecimal text as strtoul reads it; callers keep the low 32 bits. `label` names the field in the error.
u64 parse_hex_field(const std::string& text, const std::string& label);

// The value under `key`, or null; a `table` of another type is the library's type error.
const toml::value* find_key(const toml::value& table, const char* key);

// The array under `key`, empty without one.
const toml::array& find_entries(const toml::value& table, const char* key);

// Stores the value when the key is there and answers whether it was; another TOML type throws.
template <typename Value> bool read_optional(const toml::value& table, const char* key, Value& out) {
    const toml::value* found = find_key(table, key);
    if (found) out = toml::get<Value>(*found);
    return found != nullptr;
}

// The same with a fallback, which also stands for a value of another type.
std::string read_lenient(const toml::value& table, const char* key, const char* fallback);
bool read_lenient(const toml::value& table, const char* key, bool fallback);
i64 read_lenient(const toml::value& table, const char* key, i64 fallback);

// As above for hexadecimal strings; the label is `section` + "." + key. A list keeps file order.
u32 read_hex(const toml::value& table, const char* key, const char* section); // the key is required
bool read_optional_hex(const toml::value& table, const char* key, const char* section, u32& out);
bool read_optional_hex_list(const toml::value& table, const char* key, const char* section,
                            std::vector<u32>& out);

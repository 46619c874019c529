// Control characters but the tab are escaped.
#include "mods/packages/toml_quote.h"

#include "base/types.h"

#include <fmt/format.h>

std::string toml_quote_string(const std::string& text) {
    std::string out = "\"";
    for (char letter : text) {
        if (letter == '\n')
            out += "\\n";
        else if (letter == '\r')
            out += "\\r";
        else if (letter == '"' || letter == '\\')
            out += {'\\', letter};
        else if (((u8)letter < 0x20 && letter != '\t') || letter == 0x7F)
            out += fmt::format("\\u{:04X}", (u8)letter);
        else
            out += letter;
    }
    return out + "\"";
}

std::string toml_key(const std::string& key) {
    const char* bare = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    return !key.empty() && key.find_first_not_of(bare) == key.npos ? key : toml_quote_string(key);
}

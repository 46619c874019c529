// The settings of one game: a flat reader and writer for what the launcher itself keeps in TOML.
#include "settings/file_settings.h"

#include "settings/ini_doc.h"
#include "work/hub.h"

#include <algorithm>
#include <filesystem>

namespace cvf::hub {

// Where the value that begins the text ends: behind its closing quote, or before " #".
static size_t ValueEnd(const std::string& text) {
    const char quote = text.empty() ? '\0' : text[0];
    if (quote != '"' && quote != '\'') return std::min(text.find(" #"), text.size());
    for (size_t at = 1; at < text.size(); at++) {
        if (text[at] == '\\' && quote == '"')
            at++;
        else if (text[at] == quote)
            return at + 1;
    }
    return text.size();
}

static std::string Unquoted(const std::string& text) {
    const char quote = text[0];
    std::string value;
    for (size_t at = 1; at < text.size() && text[at] != quote; at++) {
        if (quote == '"' && text[at] == '\\' && at + 1 < text.size()) at++;
        value += text[at];
    }
    return value;
}

bool ParseTomlLine(std::string_view line, std::string& key, std::string& value) {
    const std::string text = TrimText(line);
    const size_t equals = text.find('=');
    if (text.starts_with('#') || text.starts_with('[') || equals == text.npos) return false;
    key = TrimText(text.substr(0, equals));
    value = TrimText(text.substr(equals + 1));
    value = TrimText(value.substr(0, ValueEnd(value)));
    if (value.starts_with('"') || value.starts_with('\'')) value = Unquoted(value);
    return !key.empty();
}

// As TOML has them: no leading zeros, digits on both sides of the point.
static bool IsNumber(const std::string& text) {
    const size_t start = text.starts_with('+') || text.starts_with('-');
    const size_t point = std::min(text.find('.'), text.size());
    const auto digits = [&](size_t from, size_t to) {
        return from < to && text.find_first_not_of("0123456789", from) >= to;
    };
    return digits(start, point) && (text[start] != '0' || point == start + 1) &&
           (point == text.size() || digits(point + 1, text.size()));
}

std::string TomlValueText(const std::string& value) {
    return value == "true" || value == "false" || IsNumber(value) ? value : QuoteTomlString(value);
}

TomlSettings::TomlSettings(std::string file) : FileSettings(std::move(file)) {
    true_word = "true";
    false_word = "false";
    Load();
}

bool TomlSettings::Save() {
    std::error_code ignored; // then the file can't be written either
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    return FileSettings::Save();
}

bool TomlSettings::ParseLine(std::string_view line, std::string& key, std::string& value) const {
    return ParseTomlLine(line, key, value);
}

void TomlSettings::Edit(Lines& lines) const {
    std::set<std::string> written;
    std::string key, value;
    std::erase_if(lines, [&](const std::string& line) {
        return ParseTomlLine(line, key, value) && removed_keys.contains(key);
    });
    for (std::string& line : lines) {
        if (!ParseTomlLine(line, key, value) || !changed_keys.contains(key)) continue;
        const std::string rest = TrimText(line.substr(line.find('=') + 1));
        const std::string comment = TrimText(rest.substr(ValueEnd(rest)));
        line = key + " = " + TomlValueText(values.find(key)->second);
        if (comment.starts_with('#')) line += " " + comment;
        written.insert(key);
    }
    bool first = true;
    for (const std::string& added : changed_keys) {
        if (written.contains(added)) continue;
        if (first) lines.insert(lines.end(), {"", "# Set from the " + Hub().product_name + " launcher"});
        first = false;
        lines.push_back(added + " = " + TomlValueText(values.find(added)->second));
    }
}

} // namespace cvf::hub

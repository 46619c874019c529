#include "settings/ini_doc.h"

#include "base/replace_file.h"
#include "config/toml_file.h"
#include "settings/statements.h"
#include "work/hub.h"

#include <algorithm>

#include <fmt/format.h>

namespace cvf::hub {

std::string QuoteTomlString(std::string_view text) {
    std::string quoted = "\"";
    for (const char letter : text) {
        if (letter == '"' || letter == '\\') quoted += '\\';
        if ((unsigned char)letter < ' ' || letter == 127)
            quoted += fmt::format("\\u{:04X}", letter);
        else
            quoted += letter;
    }
    return quoted + "\"";
}

IniDoc IniDoc::Load(std::string path, Format format) {
    IniDoc document;
    std::optional<Lines> lines = ReadLines(path);
    document.path = std::move(path);
    document.format = format;
    document.readable = lines.has_value();
    document.lines = std::move(lines).value_or(Lines());
    return document;
}

static bool BeginsWith(const KeyPath& path, const KeyPath& start) {
    return path.size() > start.size() && std::equal(start.begin(), start.end(), path.begin());
}

static std::string Joined(KeyPath::const_iterator from, KeyPath::const_iterator to) {
    std::string text;
    for (; from != to; ++from) text += (text.empty() ? "" : ".") + *from;
    return text;
}

void IniDoc::SetWithin(Range range, const KeyPath& table, const std::string& key, const std::string& value) {
    KeyPath path = table;
    path.push_back(key);
    const std::vector<Statement> all = ReadStatements(lines, format);
    bool found = false, inside = false;
    const Statement *last = nullptr, *dotted = nullptr, *end = nullptr;
    for (const Statement& each : all) {
        if (each.line < range.first || each.line >= range.end) continue;
        end = &each;
        if (each.header) inside = !last && each.path == table;
        if (inside) last = &each;
        if (!each.header && !inside && each.table_size < table.size() && BeginsWith(each.path, table))
            dotted = &each; // "video.vsync = …" above the first header
    }
    for (auto each = all.rbegin(); each != all.rend(); ++each) { // an INI file may have it more than once
        if (each->line < range.first || each->line >= range.end || each->header || each->path != path)
            continue;
        found = true;
        if (each->value == value) continue;
        lines[each->line] = each->key + " = " + value + each->comment;
        lines.erase(lines.begin() + (long)each->line + 1, lines.begin() + (long)each->end);
    }
    if (found) return;
    const std::string line = key + " = " + value;
    if (last) {
        lines.insert(lines.begin() + (long)last->end, line);
    } else if (dotted) {
        const std::string start = Joined(table.begin() + (long)dotted->table_size, table.end());
        lines.insert(lines.begin() + (long)dotted->end, start + "." + line);
    } else {
        size_t at = range.end == lines.size() || !end ? range.end : end->end;
        if (at > 0 && !TrimText(lines[at - 1]).empty()) lines.insert(lines.begin() + (long)at++, "");
        lines.insert(lines.begin() + (long)at, {"[" + Joined(table.begin(), table.end()) + "]", line});
    }
}

void IniDoc::Set(std::string_view section, std::string_view key, const std::string& value) {
    SetWithin({0, lines.size()}, {std::string(section)}, std::string(key), value);
}

void IniDoc::SetTop(const std::string& key, const std::string& value) {
    const std::vector<Statement> all = ReadStatements(lines, format);
    const auto header =
        std::find_if(all.begin(), all.end(), [](const Statement& each) { return each.header; });
    const size_t end = header == all.end() ? lines.size() : header->line;
    const auto same = [&](const Statement& each) { return each.line < end && each.path == KeyPath{key}; };
    if (std::none_of(all.begin(), all.end(), same))
        lines.insert(lines.begin(), key + " = " + value);
    else
        SetWithin({0, end}, {}, key, value);
}

IniDoc::Range IniDoc::FindElement(const std::string& list, const Identity& identity) const {
    const std::vector<Statement> all = ReadStatements(lines, format);
    const auto is_other = [&](const Statement& each) {
        return each.header && (each.element || !BeginsWith(each.path, {list}));
    };
    for (auto each = all.begin(); each != all.end(); ++each) {
        if (!each->element || each->path != KeyPath{list}) continue;
        const auto next = std::find_if(each + 1, all.end(), is_other);
        const auto holds = [&](const auto& wanted) {
            return std::any_of(each + 1, next, [&](const Statement& setting) {
                return setting.path == KeyPath{list, wanted.first} &&
                       (setting.value == QuoteTomlString(wanted.second) ||
                        setting.value == "'" + wanted.second + "'");
            });
        };
        if (std::all_of(identity.begin(), identity.end(), holds))
            return {each->line, next == all.end() ? lines.size() : next->line};
    }
    return {lines.size(), lines.size()};
}

void IniDoc::SetInElement(const std::string& list, const Identity& identity, const std::string& table,
                          const std::string& key, const std::string& value) {
    Range range = FindElement(list, identity);
    if (range.first == range.end) {
        if (!lines.empty() && !TrimText(lines.back()).empty()) lines.emplace_back();
        lines.push_back("[[" + list + "]]");
        for (const auto& [name, text] : identity) lines.push_back(name + " = " + QuoteTomlString(text));
        range.end = lines.size();
    }
    SetWithin(range, table.empty() ? KeyPath{list} : KeyPath{list, table}, key, value);
}

bool IniDoc::Save() const {
    if (!readable) return false;
    const std::string text =
        lines.empty() ? "# Written by the " + Hub().product_name + " launcher.\n" : JoinLines(lines);
    try {
        if (format == Toml) parse_toml_text(text, path);
    } catch (const TomlSyntaxError&) {
        return false;
    }
    return replace_file(path, text).empty();
}

} // namespace cvf::hub

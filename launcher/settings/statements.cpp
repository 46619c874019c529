#include "settings/statements.h"

#include "base/letter_case.h"

#include <algorithm>
#include <cctype>

namespace cvf::hub {

static size_t SkipBlanks(const std::string& text, size_t at) {
    return std::min(text.find_first_not_of(" \t", at), text.size());
}

// One part of a name: bare, or in quotes. `at` moves behind it.
static std::string ReadName(const std::string& text, size_t& at) {
    std::string name;
    const char quote = at < text.size() && (text[at] == '"' || text[at] == '\'') ? text[at++] : '\0';
    const auto is_bare = [](char c) { return isalnum((unsigned char)c) || c == '_' || c == '-'; };
    for (; at < text.size() && (quote ? text[at] != quote : is_bare(text[at])); at++) {
        if (quote == '"' && text[at] == '\\' && at + 1 < text.size()) at++;
        name += text[at];
    }
    if (quote) at++;
    return name;
}

static KeyPath ReadPath(const std::string& text, size_t& at) {
    KeyPath path;
    for (;; at++) {
        at = SkipBlanks(text, at);
        path.push_back(ReadName(text, at));
        at = SkipBlanks(text, at);
        if (at >= text.size() || text[at] != '.') return path;
    }
}

namespace {

// Follows a value over its line, and on over further lines while a text or a list is open.
class ValueReader {
  public:
    // Answers where the comment begins, or the line's end.
    size_t Read(const std::string& text, size_t at) {
        while (at < text.size()) {
            if (!quotes.empty()) {
                at = InText(text, at);
            } else if (text[at] == '#') {
                break;
            } else if (text[at] == '"' || text[at] == '\'') {
                const std::string three(3, text[at]);
                quotes = text.compare(at, 3, three) == 0 ? three : three.substr(2);
                at += quotes.size();
            } else {
                depth += text[at] == '[' || text[at] == '{';
                depth -= text[at] == ']' || text[at] == '}';
                at++;
            }
        }
        if (quotes.size() == 1) quotes.clear(); // an unclosed one ends with its line
        return std::min(at, text.size());
    }
    bool IsOpen() const { return !quotes.empty() || depth > 0; }

  private:
    size_t InText(const std::string& text, size_t at) {
        if (text[at] == '\\' && quotes[0] == '"') return at + 2;
        if (text.compare(at, quotes.size(), quotes) != 0) return at + 1;
        at += quotes.size();
        if (quotes.size() == 3) // the last two of up to five belong to the text
            while (at < text.size() && text[at] == quotes[0]) at++;
        quotes.clear();
        return at;
    }

    std::string quotes; // that close the open text
    int depth = 0;
};

} // namespace

static void ReadValue(const Lines& lines, size_t at, Statement& out) {
    ValueReader reader;
    size_t from = at;
    for (size_t line = out.line; line < lines.size(); line++, from = 0) {
        const std::string& text = lines[line];
        const size_t mark = reader.Read(text, from);
        out.end = line + 1;
        out.value += (line > out.line ? "\n" : "") + TrimText(text.substr(from, mark - from));
        const size_t last = text.find_last_not_of(" \t", mark ? mark - 1 : 0);
        out.comment = mark < text.size() ? text.substr(last == text.npos ? 0 : last + 1) : "";
        if (!reader.IsOpen()) return;
    }
}

static bool ReadToml(const Lines& lines, KeyPath& table, Statement& out) {
    const std::string& text = lines[out.line];
    size_t at = SkipBlanks(text, 0);
    if (at == text.size() || text[at] == '#') return false;
    out.header = text[at] == '[';
    if (out.header) {
        out.element = text.compare(at, 2, "[[") == 0;
        at += out.element ? 2 : 1;
        out.path = table = ReadPath(text, at);
        return true;
    }
    const size_t start = at;
    const KeyPath key = ReadPath(text, at);
    if (at >= text.size() || text[at] != '=') return false;
    out.key = TrimText(text.substr(start, at - start));
    out.path = table;
    out.path.insert(out.path.end(), key.begin(), key.end());
    ReadValue(lines, at + 1, out);
    return true;
}

// As the game's input files are read: names in any case, and ";" begins a comment, too.
static bool ReadIni(const Lines& lines, KeyPath& table, Statement& out) {
    const std::string& text = lines[out.line];
    const size_t start = SkipBlanks(text, 0), equals = text.find('=');
    if (start == text.size() || text[start] == '#' || text[start] == ';') return false;
    out.header = text[start] == '[';
    if (out.header) {
        out.path = table = {ascii_lower(TrimText(text.substr(start + 1, text.find(']') - start - 1)))};
        return true;
    }
    if (equals == text.npos) return false;
    out.key = TrimText(text.substr(0, equals));
    out.path = table;
    out.path.push_back(ascii_lower(out.key));
    const size_t mark = std::min(text.find_first_of(";#", equals), text.size());
    out.value = TrimText(text.substr(equals + 1, mark - equals - 1));
    if (mark < text.size()) out.comment = text.substr(text.find_last_not_of(" \t", mark - 1) + 1);
    return true;
}

std::vector<Statement> ReadStatements(const Lines& lines, IniDoc::Format format) {
    std::vector<Statement> statements;
    KeyPath table;
    for (size_t line = 0; line < lines.size();) {
        Statement next;
        next.line = line;
        next.end = line + 1;
        next.table_size = table.size();
        const bool found =
            format == IniDoc::Toml ? ReadToml(lines, table, next) : ReadIni(lines, table, next);
        line = next.end;
        if (found) statements.push_back(std::move(next));
    }
    return statements;
}

} // namespace cvf::hub

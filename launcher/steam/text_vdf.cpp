/*
 * Turns the text into tokens in one pass and then searches them by key. The splitter checks that
 * keys and values alternate and that braces pair up, and notes for each opening brace where its
 * block closes. The search relies on both: it steps from pair to pair without checking bounds and
 * jumps over nested blocks.
 */
#include "steam/text_vdf.h"

#include "steam/vdf.h"

#include <algorithm>

namespace cvf::hub {

// The place behind the closing quote, or 0 when there is none. A backslash takes the next character along.
static size_t TextEnd(std::string_view file, size_t start) {
    // In "a\"b" with its outer quotes, the quote at 3 is passed over because of the backslash at
    // 2, and the answer is 6.
    for (size_t at = start + 1; at < file.size(); at++) {
        if (file[at] == '"') return at + 1;
        if (file[at] == '\\') at++;
    }
    return 0;
}

// Finds the next token's first character; false for a character that can't stand there.
static bool SkipToToken(std::string_view file, size_t& at) {
    // Reaching the end of the file is also true, with `at` equal to the size; the caller has to
    // test for that.
    while (at < file.size()) {
        if (file.substr(at, 2) == "//")
            at = std::min(file.find('\n', at), file.size());
        else if (std::string_view(" \t\r\n").find(file[at]) != std::string_view::npos)
            at++;
        else
            return std::string_view("\"{}").find(file[at]) != std::string_view::npos;
    }
    return true;
}

bool SplitTextVdf(std::string_view file, std::vector<TextToken>& tokens) {
    std::vector<size_t> open;
    bool has_key = false; // whose value comes next
    for (size_t at = 0; SkipToToken(file, at);) {
        // A block still open or a key still without its value makes the file invalid.
        if (at == file.size()) return open.empty() && !has_key;
        TextToken token = {VdfToken::Text, at, at + 1, {}};
        if (file[at] == '"') {
            token.end = TextEnd(file, at);
            if (!token.end) return false;
            token.text = file.substr(at + 1, token.end - at - 2);
            has_key = !has_key;
        } else if (file[at] == '{') {
            if (!has_key) return false;
            token.kind = VdfToken::Open;
            open.push_back(tokens.size());
            has_key = false;
        } else {
            if (has_key || open.empty()) return false;
            token.kind = VdfToken::Close;
            // The closing token is added further down, so the current size is the index it will
            // get.
            tokens[open.back()].partner = tokens.size();
            open.pop_back();
        }
        at = token.end;
        tokens.push_back(token);
    }
    return false;
}

size_t FindTextValue(const std::vector<TextToken>& tokens, size_t first, std::string_view key,
                     VdfToken kind) {
    // `first` must be the place of a key. The loop ends at the brace that closes the block, so
    // only this level is searched. If a value opens at token 1 and closes at token 6, the next key
    // is token 7. A value always follows its key, which leaves 0 free to mean none.
    for (size_t at = first; at < tokens.size() && tokens[at].kind == VdfToken::Text;) {
        const size_t value = at + 1;
        if (tokens[value].kind == kind && SameKey(tokens[at].text, key)) return value;
        at = (tokens[value].kind == VdfToken::Open ? tokens[value].partner : value) + 1;
    }
    return 0;
}

} // namespace cvf::hub

// Steam's text files of quoted keys, each with a quoted value or a block in braces. They are split into a
// flat list of tokens that know their place in the file, so that an edit touches nothing else.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

namespace cvf::hub {

enum class VdfToken { Text, Open, Close };

struct TextToken {
    VdfToken kind;
    size_t start, end;     // in the file, with the quotes
    std::string_view text; // between the quotes, as it stands there
    size_t partner = 0;    // of an opening brace: the token that closes it
};

// False for a file that isn't made of whole pairs; `tokens` then mean nothing. They point into `file`.
bool SplitTextVdf(std::string_view file, std::vector<TextToken>& tokens);

// The value of a key among the pairs from the token `first` on, if it is of this kind; 0 when there is none.
size_t FindTextValue(const std::vector<TextToken>& tokens, size_t first, std::string_view key, VdfToken kind);

} // namespace cvf::hub

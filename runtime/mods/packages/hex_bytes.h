// Bytes written as hexadecimal text, with any white space and '_' between the digits.
#pragma once

#include "base/types.h"

#include <string_view>
#include <vector>

bool parse_hex_bytes(std::string_view text, std::vector<u8>& bytes);

// Texts and keys as they are written into a TOML file: whatever they hold, they read back the same.
#pragma once

#include <string>

std::string toml_quote_string(const std::string& text);
std::string toml_key(const std::string& key); // quoted only where it must be

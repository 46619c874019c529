// Texts and pictures of the game in the player's language.
#pragma once

#include <filesystem>
#include <string>

void xlate_init(const std::filesystem::path& base, const std::string& language);
void xlate_set_language(const std::string& language);

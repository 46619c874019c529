// The game's Japanese texts and pictures in the player's language. The files of the folder "translations" say
// which bytes are which text (translation_files.cpp). While the game runs, texts that its functions receive
// are exchanged for translated copies (text_exchange.cpp); what the game reads from fixed places of its
// memory or from VRAM is written over there (written_over.cpp).
#pragma once

#include <filesystem>
#include <string>

// PSX_LANG wins over the language that is named here; "jp", "off" and "" leave the game as it is.
void xlate_init(const std::filesystem::path& base, const std::string& language);
void xlate_set_language(const std::string& language); // reads the files, unless it has them in this language

// At the end of a run with PSX_XLATE_CAPTURE=1: translations/untranslated.json.
void xlate_save_untranslated();

// For translators, as JSON: "stats", "glyph", "reload", "vpatch", "todo" lists the texts that were seen and
// have no translation, anything else lists all that were seen. Answers the length; 0 while the game
// holds the tables.
int xlate_command(const char* command, char* buffer, int size);

#include "mods/translations.h"

void xlate_init(const std::filesystem::path&, const std::string&) {}
void xlate_set_language(const std::string&) {}

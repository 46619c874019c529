// Changes single settings in a file that the game program reads and people write in: every line that holds
// something else stays as it is, comments behind a changed value too. A file that is there but can't be read
// is never replaced.
#pragma once

#include "settings/lines.h"

namespace cvf::hub {

std::string QuoteTomlString(std::string_view text);

using KeyPath = std::vector<std::string>; // the parts of a dotted name

class IniDoc {
  public:
    enum Format { Toml, Ini }; // settings.toml and mods/state.toml, or input.ini

    static IniDoc Load(std::string path, Format format);

    // The value's text goes into the file as it is.
    void Set(std::string_view section, std::string_view key, const std::string& value);
    void SetTop(const std::string& key, const std::string& value); // above the first section

    // The same in a table of one element of a list of tables: the one in which these keys hold these texts.
    // It is added when there is none. An empty table name means the element itself.
    using Identity = std::vector<std::pair<std::string, std::string>>;
    void SetInElement(const std::string& list, const Identity& identity, const std::string& table,
                      const std::string& key, const std::string& value);

    // False when the file can't be read or written, or when the game couldn't read the result.
    bool Save() const;

    std::string path;
    Lines lines;

  private:
    struct Range {
        size_t first, end;
    };
    Range FindElement(const std::string& list, const Identity& identity) const;
    void SetWithin(Range range, const KeyPath& table, const std::string& key, const std::string& value);

    Format format = Toml;
    bool readable = true;
};

} // namespace cvf::hub

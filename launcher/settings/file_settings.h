// Settings that are kept in a text file, line by line: the launcher's own ("key = value") and those of each
// game (the same in TOML). Save reads the file once more and edits only the lines of what was set since, so
// that comments, order and what others wrote meanwhile stay. A file that is there but can't be read is never
// replaced: Save answers false.
#pragma once

#include "settings/lines.h"
#include "settings/settings_store.h"

#include <set>

namespace cvf {

class FileSettings : public SettingsStore {
  public:
    void Load(); // forgets what wasn't saved
    std::string Get(std::string_view key, std::string_view fallback) override;
    void Set(std::string_view key, std::string value) override; // line ends become blanks
    bool Save() override;
    void ResetAll() override;
    void Refresh() override;

    const std::string path;

  protected:
    explicit FileSettings(std::string file) : path(std::move(file)) {}
    virtual bool ParseLine(std::string_view line, std::string& key, std::string& value) const = 0;
    virtual void Edit(Lines& lines) const = 0; // brings changed_keys and removed_keys into the lines

    std::map<std::string, std::string, std::less<>> values;
    std::set<std::string> changed_keys, removed_keys; // since the file was read
};

// `commented` also takes a setting behind "#". There are no quotes; " #" ends the value.
bool ParseSettingLine(std::string_view line, bool commented, std::string& key, std::string& value);

// The launcher's own. Forgotten settings are commented out, and come back where they were.
class TextFileSettings final : public FileSettings {
  public:
    explicit TextFileSettings(std::string file) : FileSettings(std::move(file)) { Load(); }

  private:
    bool ParseLine(std::string_view line, std::string& key, std::string& value) const override;
    void Edit(Lines& lines) const override;
};

namespace hub {

bool ParseTomlLine(std::string_view line, std::string& key, std::string& value);
std::string TomlValueText(const std::string& value); // quoted unless it is a number or a boolean of TOML

// Those of one game. Tables don't matter: a key is the same one wherever it stands.
class TomlSettings final : public FileSettings {
  public:
    explicit TomlSettings(std::string file);
    bool Save() override; // makes the folder, too

  private:
    bool ParseLine(std::string_view line, std::string& key, std::string& value) const override;
    void Edit(Lines& lines) const override;
};

} // namespace hub
} // namespace cvf

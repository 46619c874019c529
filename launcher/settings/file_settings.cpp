#include "settings/file_settings.h"

#include "base/file_lock.h"
#include "base/replace_file.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace cvf {

void FileSettings::Load() {
    values.clear();
    changed_keys.clear();
    removed_keys.clear();
    std::string key, value;
    for (const std::string& line : ReadLines(path).value_or(Lines()))
        if (ParseLine(line, key, value)) values[key] = value;
}

std::string FileSettings::Get(std::string_view key, std::string_view fallback) {
    const auto found = values.find(key);
    return std::string(found == values.end() || found->second.empty() ? fallback : found->second);
}

void FileSettings::Set(std::string_view key, std::string value) {
    std::replace_if(
        value.begin(), value.end(), [](char c) { return (unsigned char)c < ' ' || c == 127; }, ' ');
    values.insert_or_assign(std::string(key), std::move(value));
    changed_keys.emplace(key);
    removed_keys.erase(std::string(key));
}

void FileSettings::ResetAll() {
    for (const auto& [key, value] : values) removed_keys.insert(key);
    values.clear();
    changed_keys.clear();
}

void FileSettings::Refresh() {
    if (changed_keys.empty() && removed_keys.empty()) Load();
}

namespace {

// Two launchers may save at the same moment. The file itself is replaced, so its folder holds the lock; where
// that can't be had, nobody waits for ever.
class SavingAlone {
  public:
    explicit SavingAlone(const std::string& path) {
        std::string parent = std::filesystem::path(path).parent_path();
        folder = open(parent.empty() ? "." : parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        for (int tries = 0; tries < 2500 && locked_by_another(folder); tries++) usleep(2000);
    }
    ~SavingAlone() {
        if (folder >= 0) close(folder);
    }
    SavingAlone(const SavingAlone&) = delete;

  private:
    int folder;
};

} // namespace

bool FileSettings::Save() {
    const SavingAlone alone(path);
    std::optional<Lines> lines = ReadLines(path);
    if (!lines) return false;
    Edit(*lines);
    // A slider that is held saves many times a second: the disk's own pace is left to a thread.
    if (!replace_file(path, JoinLines(*lines), false).empty()) return false;
    FlushLater(path);
    Load();
    return true;
}

bool ParseSettingLine(std::string_view line, bool commented, std::string& key, std::string& value) {
    std::string text = TrimText(line);
    if (text.starts_with('#')) {
        if (!commented) return false;
        text = TrimText(text.substr(1));
    }
    const size_t equals = text.find('=');
    if (equals == text.npos) return false;
    key = TrimText(text.substr(0, equals));
    value = TrimText(text.substr(equals + 1));
    value = TrimText(value.substr(0, value.find(" #")));
    return !key.empty() && key.find_first_of(" \t") == key.npos;
}

bool TextFileSettings::ParseLine(std::string_view line, std::string& key, std::string& value) const {
    return ParseSettingLine(line, false, key, value);
}

// What stands behind a value, with the blanks before it.
static std::string CommentOf(const std::string& line) {
    const size_t mark = line.find(" #", line.find('='));
    if (mark == line.npos) return "";
    const size_t end = line.find_last_not_of(" \t", mark);
    return line.substr(end + 1);
}

void TextFileSettings::Edit(Lines& lines) const {
    std::set<std::string> written;
    std::string key, value;
    for (size_t i = 0; i < lines.size(); i++) {
        if (!ParseSettingLine(lines[i], false, key, value)) continue;
        if (changed_keys.contains(key)) {
            const std::string &now = values.find(key)->second, comment = CommentOf(lines[i]);
            if (value != now) lines[i] = key + " = " + now + (now.empty() ? "" : comment);
            written.insert(key);
            if (value != now && now.empty() && !comment.empty()) // it would be taken for the value
                lines.insert(lines.begin() + (ptrdiff_t)i++, TrimText(comment));
        } else if (removed_keys.contains(key)) {
            lines[i] = "# " + TrimText(lines[i]);
        }
    }
    for (std::string& line : lines)
        if (TrimText(line).starts_with('#') && ParseSettingLine(line, true, key, value) &&
            changed_keys.contains(key) && written.insert(key).second)
            line = key + " = " + values.find(key)->second;
    bool first = true;
    for (const std::string& added : changed_keys) {
        if (written.contains(added)) continue;
        if (first && !lines.empty() && !TrimText(lines.back()).empty()) lines.emplace_back();
        if (first) lines.emplace_back("# Set from the launcher");
        first = false;
        lines.push_back(added + " = " + values.find(added)->second);
    }
}

} // namespace cvf

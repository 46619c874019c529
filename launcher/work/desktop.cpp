#include "work/desktop.h"

#include "base/letter_case.h"
#include "work/files.h"
#include "work/programs.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

namespace cvf {

std::string RunCommandLine(const std::vector<std::string>& arguments, bool* ran,
                           const std::function<bool()>& cancelled) {
    std::string text;
    const ProgramEnd end = RunProgram(
        {.arguments = arguments, .without = for_games_only, .quiet = true},
        [&](std::string_view piece) { text += piece; }, cancelled);
    *ran = end.cancelled || end.status == 0 || end.status == 1;
    return end.status == 0 ? text.substr(0, text.find_first_of("\r\n")) : "";
}

// kdialog stands in where zenity is missing or fails, not where the player cancelled it.
static std::optional<std::string> Ask(const std::vector<std::string>& zenity,
                                      const std::vector<std::string>& kdialog,
                                      const std::function<bool()>& cancelled = {}) {
    for (const auto& dialog : {zenity, kdialog}) {
        bool ran = false;
        const std::string answer = RunCommandLine(dialog, &ran, cancelled);
        if (ran) return answer;
    }
    return {};
}

// Without a folder, file windows begin with the files used last, a list that may be empty.
static std::string HomeFolder() {
    const char* home = std::getenv("HOME");
    return AbsolutePath(home && *home ? home : ".") + "/";
}

std::optional<std::string> OpenFileDialog(const std::string& title, const std::vector<FileFilter>& filters,
                                          const std::function<bool()>& cancelled) {
    std::vector<std::string> zenity = {"zenity", "--file-selection", "--title=" + title,
                                       "--filename=" + HomeFolder()};
    std::string all;
    for (const FileFilter& filter : filters) {
        std::string patterns = filter.patterns;
        std::replace(patterns.begin(), patterns.end(), ';', ' ');
        patterns += " " + ascii_upper(patterns); // zenity takes letters as they stand
        zenity.push_back("--file-filter=" + filter.name + " | " + patterns);
        all += (all.empty() ? "" : " ") + patterns;
    }
    zenity.push_back("--file-filter=All files | *");
    return Ask(zenity,
               {"kdialog", "--title", title, "--getopenfilename", HomeFolder(), all.empty() ? "*" : all},
               cancelled);
}

std::optional<std::string> OpenFolderDialog(const std::string& title) {
    return Ask(
        {"zenity", "--file-selection", "--directory", "--title=" + title, "--filename=" + HomeFolder()},
        {"kdialog", "--title", title, "--getexistingdirectory", HomeFolder()});
}

bool OpenFolder(const std::string& path) {
    std::filesystem::path target = AbsolutePath(path); // so it can't be taken for an option
    std::error_code ignored;
    if (std::filesystem::is_regular_file(target, ignored)) target = target.parent_path();
    return StartAndForget(
        {.arguments = {"xdg-open", target.string()}, .without = for_games_only, .quiet = true});
}

bool OpenUrl(const std::string& address) {
    for (const char* scheme : {"https://", "http://", "steam://"})
        if (address.starts_with(scheme))
            return StartAndForget(
                {.arguments = {"xdg-open", address}, .without = for_games_only, .quiet = true});
    return false;
}

} // namespace cvf

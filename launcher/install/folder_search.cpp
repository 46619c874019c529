#include "install/folder_search.h"

#include <cstdlib>

namespace cvf::hub {

namespace fs = std::filesystem;

std::vector<SearchRoot> UsualRoots(const std::vector<std::string>& home_folders, int depth, int mnt_depth) {
    std::vector<SearchRoot> roots;
    const char* home = std::getenv("HOME");
    if (home && *home) {
        for (const std::string& folder : home_folders)
            roots.push_back({home + std::string("/") + folder, depth});
        roots.push_back({home, 1});
    }
    roots.push_back({"/run/media", depth + 1}); // by player, or a handheld's memory card at once
    roots.push_back({"/media", depth});
    roots.push_back({"/mnt", mnt_depth});
    return roots;
}

// Of systems, of programs, and hidden ones.
static bool IsPassedOver(std::string folder) {
    static const char* const names[] = {"windows",
                                        "appdata",
                                        "recovery",
                                        "programdata",
                                        "node_modules",
                                        "program files",
                                        "program files (x86)",
                                        "system volume information"};
    for (char& c : folder)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return folder.empty() || folder[0] == '$' || folder[0] == '.' ||
           std::find(std::begin(names), std::end(names), folder) != std::end(names);
}

void WalkFolders(const std::vector<SearchRoot>& roots, const std::atomic<bool>& stop,
                 const std::function<void(const fs::path& file)>& visit) {
    for (const SearchRoot& root : roots) {
        std::error_code error;
        fs::recursive_directory_iterator entry(root.path, fs::directory_options::skip_permission_denied,
                                               error);
        for (const fs::recursive_directory_iterator end; !error && entry != end && !stop;
             entry.increment(error)) {
            std::error_code unknown;
            if (!entry->is_directory(unknown))
                visit(entry->path());
            else if (entry.depth() >= root.maximum_depth || IsPassedOver(entry->path().filename().string()))
                entry.disable_recursion_pending();
        }
    }
}

} // namespace cvf::hub

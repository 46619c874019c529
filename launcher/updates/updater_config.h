// One source of updates: whose releases they are and which folder they keep up to date.
#pragma once

#include "updates/install_files.h"

namespace cvf {

struct UpdaterConfig {
    std::string repo;      // "owner/name"; empty: there are no updates
    std::string beta_repo; // the same of the beta releases; empty: there are none
    std::string current_version;
    std::string asset_pattern = "*linux-x86_64.AppImage"; // of the release's file to install
    std::string tag_prefix = "v";                         // before the version
    std::string api_base = "https://api.github.com";
    std::string install_dir;
    std::string program_name; // of the program in that folder; may be empty
    std::string files_list = "update-files.txt";
    std::string retired_list = "update-retired.txt"; // files that earlier versions had
    std::vector<std::string> keep;                   // paths that no update touches
    std::string work_dir;                            // empty: one in the system's temporary folder
    std::string state_file;
    std::function<void(const std::string& line)> log_hook; // called from any thread

    void Log(const std::string& line) const {
        if (log_hook) log_hook("update: " + line);
    }
};

} // namespace cvf

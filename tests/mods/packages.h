// A mods folder with small packages in it.
#pragma once

#include "mods/packages/package_manager.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

struct ModsFolder : testing::Test {
    TempFolder folder;
    VantrelV4::ModPackageManager manager{folder.path};
    std::string error;

    // `more` follows the identity: features, options.
    void add(const std::string& place, const std::string& version, const std::string& more = "") {
        const std::string id = std::filesystem::path(place).filename();
        folder.write(place + "/" + version + "/manifest.toml",
                     "format_version = 7\nid = '" + id + "'\nversion = '" + version +
                         "'\nname = 'N'\ntarget = [{game_id = 'g'}]\n" + more);
    }
    bool has(const std::string& path) const { return std::filesystem::exists(folder.path / path); }
};

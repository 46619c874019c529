// A folder of its own for one test, removed with everything in it afterwards.
#pragma once

#include "support/files.h"

#include <cstdlib>

struct TempFolder {
    std::filesystem::path path;

    TempFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "pindle.XXXXXX").string();
        if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
        path = name;
    }
    ~TempFolder() {
        std::error_code error;
        std::filesystem::remove_all(path, error);
    }
    TempFolder(const TempFolder&) = delete;

    std::filesystem::path write(const std::filesystem::path& name, const std::string& content) const {
        write_file(path / name, content);
        return path / name;
    }
    std::string read(const std::filesystem::path& name) const { return read_file(path / name); }
};

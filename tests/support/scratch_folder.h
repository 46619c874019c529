// A folder of its own for one test, gone afterwards.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// Makes a uniquely named folder below the system's temporary one and removes it with its contents
// in the destructor. Copying is deleted, as two owners would remove the same folder.
struct ScratchFolder {
    std::filesystem::path path;

    ScratchFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "test.XXXXXX").string();
        path = mkdtemp(name.data());
    }
    ~ScratchFolder() { std::filesystem::remove_all(path); }
    ScratchFolder(const ScratchFolder&) = delete;

    std::filesystem::path write(const std::string& name, const std::string& bytes) const {
        std::filesystem::create_directories((path / name).parent_path());
        std::ofstream file(path / name, std::ios::binary);
        // The flush brings write errors out here, before the file closes.
        EXPECT_TRUE(file.write(bytes.data(), (std::streamsize)bytes.size()).flush()) << name;
        return path / name;
    }
};

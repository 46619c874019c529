// Nothing outside the package's folder is ever read, and no pipe or device keeps the start waiting.
#include "mods/packages/payload_files.h"

#include <algorithm>
#include <fstream>

namespace fs = std::filesystem;

constexpr u64 MAX_PAYLOAD_BYTES = 256 << 20;

bool is_safe_relative_path(const std::string& text) {
    if (text.empty() || text.size() > 512 || text[0] == '/' || text[0] == '\\') return false;
    if (text.find('\0') != text.npos) return false; // the system would stop reading there
    bool letter = (text[0] >= 'a' && text[0] <= 'z') || (text[0] >= 'A' && text[0] <= 'Z');
    if (letter && text[1] == ':') return false; // a drive
    fs::path normal = fs::path(text).lexically_normal();
    return std::none_of(normal.begin(), normal.end(), [](const fs::path& element) {
        return element.empty() || element == "." || element == "..";
    });
}

bool is_sha256_text(const std::string& text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

bool read_file_bytes(const fs::path& path, std::vector<u8>& bytes, std::string& error) {
    bytes.clear();
    std::error_code ignored;
    std::ifstream file;
    if (fs::is_regular_file(path, ignored)) file.open(path, std::ios::binary);
    if (!file.is_open()) {
        error = "cannot open " + path.string();
        return false;
    }
    u64 size = fs::file_size(path, ignored); // all ones when unknown
    if (size > MAX_PAYLOAD_BYTES) {
        error = "archive is too large";
        return false;
    }
    bytes.resize(size);
    if (file.read((char*)bytes.data(), (std::streamsize)size)) return true;
    error = "cannot read " + path.string();
    return false;
}

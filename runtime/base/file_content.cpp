#include "base/file_content.h"

#include <fstream>

std::string file_content(const std::filesystem::path& path) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return ""; // a pipe would keep us waiting
    std::ifstream file(path, std::ios::binary);
    std::string bytes;
    char piece[1 << 16];
    while (file.read(piece, sizeof piece) || file.gcount()) bytes.append(piece, (size_t)file.gcount());
    return file.eof() ? bytes : std::string();
}

#include "base/whole_library.h"

#include "base/types.h"

#include <cstring>
#include <elf.h>
#include <fstream>

bool is_whole_library(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const u64 size = file ? (u64)file.tellg() : 0;
    Elf64_Ehdr header;
    if (!file.seekg(0).read((char*)&header, sizeof header) || memcmp(header.e_ident, ELFMAG, SELFMAG) != 0)
        return false;
    const auto inside = [&](u64 start, u64 length) { return start <= size && length <= size - start; };
    if (!inside(header.e_shoff, (u64)header.e_shnum * header.e_shentsize)) return false;
    for (u32 i = 0; i < header.e_phnum; i++) {
        Elf64_Phdr segment;
        if (!file.seekg(header.e_phoff + (u64)i * sizeof segment).read((char*)&segment, sizeof segment))
            return false;
        if (!inside(segment.p_offset, segment.p_filesz)) return false;
    }
    return true;
}

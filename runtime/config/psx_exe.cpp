// Header checks and loading of PS-X EXE files; both report by message text and never throw for a bad file.
#include "config/psx_exe.h"

#include <algorithm>
#include <cstring>
#include <fstream>

#include <fmt/format.h>

constexpr u32 RAM_WINDOW = 0x800000;
constexpr u32 PHYSICAL_MASK = 0x1FFFFFFF;
constexpr u64 SMALLEST_FILE = sizeof(PsxExeHeader) + 4;

static const char* segment_name(u32 address) {
    switch (address >> 29) {
    case 0: return "KUSEG";
    case 4: return "KSEG0";
    case 5: return "KSEG1";
    }
    return nullptr;
}

static bool in_main_ram(u32 address) {
    return segment_name(address) && (address & PHYSICAL_MASK) < RAM_WINDOW;
}

static std::string refusal(const PsxExeHeader& header) {
    u32 load = header.load_address, size = header.code_size, entry = header.initial_pc;
    if (memcmp(header.magic, "PS-X EXE", sizeof header.magic) != 0)
        return fmt::format("Invalid magic identifier. Expected 'PS-X EXE', got '{}'",
                           std::string(header.magic, strnlen(header.magic, sizeof header.magic)));
    if (!in_main_ram(load))
        return fmt::format(
            "Invalid load address 0x{:08X}. Must be in main RAM: KUSEG 0x00000000-0x007FFFFF, KSEG0 0x80000000-0x807FFFFF or KSEG1 0xA0000000-0xA07FFFFF",
            load);
    if (size == 0) return "Invalid file size: 0 bytes";
    if (size > RAM_WINDOW)
        return fmt::format("Suspicious file size: {} bytes (> 8 MiB main-RAM window)", size);
    if ((load & (RAM_WINDOW - 1)) + size > RAM_WINDOW)
        return fmt::format("Load region overflows RAM: 0x{:08X}-0x{:08X} (beyond 0x{:08X})", load,
                           load + size, (load & ~PHYSICAL_MASK) + RAM_WINDOW);
    if (!in_main_ram(entry))
        return fmt::format("Invalid entry point 0x{:08X}. Must be in main RAM (KUSEG, KSEG0 or KSEG1)",
                           entry);
    if (entry >> 29 != load >> 29)
        return fmt::format(
            "Entry point 0x{:08X} ({}) and load address 0x{:08X} ({}) are in different segments; an image has one link segment",
            entry, segment_name(entry), load, segment_name(load));
    return {};
}

bool psx_exe_validate_header(const PsxExeHeader& header, std::string& message) {
    std::string reason = refusal(header);
    if (!reason.empty()) {
        message = reason;
        return false;
    }
    u32 load = header.load_address, end = load + header.code_size;
    if (header.initial_pc < load || header.initial_pc >= end)
        message = fmt::format(
            "Warning: Entry point 0x{:08X} is outside loaded range [0x{:08X}, 0x{:08X}). This may indicate overlay-based loading.",
            header.initial_pc, load, end);
    return true;
}

// A BSS may begin inside the image only where the image holds nothing but zeros.
static std::string bss_refusal(const PsxExeHeader& header, const std::vector<u8>& code) {
    u32 bss = header.bss_address & PHYSICAL_MASK, load = header.load_address & PHYSICAL_MASK;
    if (header.bss_size == 0 || bss >= load + header.code_size) return {};
    const char* fault = "begins before code";
    if (bss >= load) {
        if (std::all_of(code.begin() + (bss - load), code.end(), [](u8 byte) { return byte == 0; }))
            return {};
        fault = "overlaps non-zero code/data";
    }
    return fmt::format("BSS section [0x{:08X}, 0x{:08X}) {} [0x{:08X}, 0x{:08X})", header.bss_address,
                       header.bss_address + header.bss_size, fault, header.load_address,
                       header.load_address + header.code_size);
}

// Reads `image` and answers why the file is refused; empty when it isn't. `message` may receive a warning.
static std::string load(const std::filesystem::path& path, PsxExeImage& image, std::string& message) {
    std::error_code error;
    std::ifstream file;
    if (std::filesystem::is_regular_file(path, error)) file.open(path, std::ios::binary);
    if (!file.is_open()) return fmt::format("Failed to open file: {}", path.string());
    u64 size = std::filesystem::file_size(path, error);
    if (error) return "Failed to read file";
    if (size < SMALLEST_FILE)
        return fmt::format("File too small: {} bytes (minimum {} bytes)", size, SMALLEST_FILE);
    if (!file.read((char*)&image.header, sizeof image.header)) return "Failed to read file";
    if (!psx_exe_validate_header(image.header, message)) return message;
    u32 code_size = image.header.code_size;
    if (size != code_size + sizeof(PsxExeHeader))
        return fmt::format("File size mismatch: header specifies {} bytes total ({} + {}), got {}",
                           code_size + sizeof(PsxExeHeader), sizeof(PsxExeHeader), code_size, size);
    image.code.resize(code_size);
    if (!file.read((char*)image.code.data(), code_size)) return "Failed to read file";
    return bss_refusal(image.header, image.code);
}

PsxExeImage psx_exe_load(const std::filesystem::path& path, std::string& message) {
    PsxExeImage image;
    std::string reason = load(path, image, message);
    image.ok = reason.empty();
    if (!image.ok) message = reason;
    return image;
}

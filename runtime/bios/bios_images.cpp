// Names are matched by what follows their last '-', so SCPH-1001.BIN, scph-1001.rom and 1001.bin
// are one image.
#include "bios/bios_images.h"

#include "base/checksums.h"
#include "base/host_services.h"
#include "base/letter_case.h"
#include "bios/bios_module_build.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <fstream>

namespace fs = std::filesystem;

static bool present(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::status(path, error));
}

static std::string bios_name_key(const fs::path& path) {
    const std::string name = path.stem().string();
    return ascii_upper(name.substr(name.rfind('-') + 1));
}

static bool bios_candidate_matches(const std::string& key, const fs::path& file) {
    const std::string extension = ascii_lower(file.extension().string());
    return !key.empty() && (extension == ".bin" || extension == ".rom") && bios_name_key(file) == key;
}

fs::path find_bios_in_folder(const std::string& key, const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        if (entry->is_regular_file(unreadable) && bios_candidate_matches(key, entry->path()))
            return entry->path();
    }
    return {};
}

fs::path resolve_bios_candidate(const fs::path& path) {
    std::error_code error;
    if (path.empty() || (present(path) && !fs::is_directory(path, error))) return path;
    const std::string key = bios_name_key(path);
    const fs::path folder = path.has_parent_path() ? path.parent_path() : ".";
    for (const fs::path& place : {folder, folder / "bios"})
        if (const fs::path found = find_bios_in_folder(key, place); !found.empty()) return found;
    return path;
}

static fs::path made_absolute(const fs::path& path) {
    std::error_code error;
    const fs::path absolute = absolute_path(path, error);
    return error ? path : absolute;
}

fs::path locate_bios(const char* requested, const char* program_path) {
    if (!requested || !*requested) return {};
    const fs::path path = requested;
    if (present(path)) return made_absolute(path);
    if (const fs::path other = resolve_bios_candidate(path); other != path) return made_absolute(other);
    if (path.has_root_directory()) return path;

    const fs::path program_folder = made_absolute(executable_dir(program_path));
    if (const fs::path folder = find_file_upward(program_folder, path); !folder.empty()) return folder / path;
    for (fs::path folder = program_folder;; folder = folder.parent_path()) {
        const fs::path other = resolve_bios_candidate(folder / path);
        if (other != folder / path && present(other)) return other;
        if (folder == folder.parent_path()) break;
    }
    const fs::path last_resort = "vantrel-v4" / path;
    const fs::path folder = find_file_upward(program_folder, last_resort);
    return folder.empty() ? path : folder / last_resort;
}

bool checksum_image(const fs::path& path, u32* crc, u64* size) {
    std::error_code error;
    if (!fs::is_regular_file(path, error)) return false; // a pipe would block, a folder can't be read
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) return false;
    *size = (u64)file.tellg();
    if (*size == 0 || *size > BIOS_FILE_MAX) return false;
    std::string bytes(*size, 0);
    file.seekg(0).read(bytes.data(), bytes.size());
    if (!file) return false;
    *crc = crc32((const u8*)bytes.data(), bytes.size());
    return true;
}

const GeneratedBiosModule* identify_bios(const fs::path& path, u32* crc, u64* size) {
    u32 crc_read = 0;
    u64 size_read = 0;
    const bool readable = checksum_image(path, &crc_read, &size_read);
    if (crc) *crc = crc_read;
    if (size) *size = size_read;
    if (!readable) return nullptr;
    const auto known = bios_backends();
    const auto found = std::ranges::find_if(known, [&](const GeneratedBiosModule* backend) {
        return backend->info->rom_size == size_read && backend->info->crc32 == crc_read;
    });
    return found == known.end() ? nullptr : *found;
}

std::string bios_accepted_list_text() {
    std::string text;
    const auto add = [&](const char* name, u32 size, const char* when) {
        text += fmt::format("{}{} ({} KB{})", text.empty() ? "" : ", ", name, size / 1024, when);
    };
    for (const GeneratedBiosModule* backend : bios_backends())
        if (!backend->info->shipped) add(backend->info->name, backend->info->rom_size, "");
    if (bios_toolchain_ready(executable_folder))
        for (const BiosProfile& profile : bios_profiles)
            if (text.find(profile.name) == std::string::npos)
                add(profile.name, profile.size, ", built on first use");
    return text.empty() ? "(this build ships its own BIOS)" : text;
}

void show_message_string(const char* title, const char* text) {
    fprintf(stderr, "%s: %s\n", title, text);
    messages_shown++;
    if (!headless_mode && message_window) message_window(title, wrap_lines(text, 90).c_str(), 0);
}

// The cache file has a line for each image: digest, size, time of its last change, path.
#include "mods/image_fingerprints.h"

#include "base/checksums.h"
#include "base/replace_file.h"
#include "disc/boot_executable.h"
#include "disc/disc_image.h"
#include "disc/disc_selection.h"

#include <fmt/format.h>

#include <cstdio>
#include <fstream>

namespace fs = std::filesystem;

static constexpr size_t IMAGES_KEPT = 32;

std::string executable_fingerprint(const fs::path& disc, std::string name) {
    const std::vector<u8> bytes = read_boot_executable(disc, name);
    return bytes.empty() ? std::string() : sha256_of(bytes.data(), bytes.size());
}

static std::string complain(const char* what, const fs::path& path) {
    fprintf(stderr, "vantrel: %s: %s\n", what, path.c_str());
    return {};
}

static std::string chd_sha256(const fs::path& path) {
    DiscImage image;
    if (!disc_image_open(&image, path)) return complain("cannot decode image fingerprint", path);
    Sha256Context sha;
    sha256_init(&sha);
    u8 sector[SECTOR_BYTES], digest[32];
    for (u32 lba = 0; lba < disc_sector_count(&image); lba++) {
        if (!disc_image_read_raw(&image, lba, sector))
            return complain("cannot finish decoding image fingerprint", path);
        sha256_update(&sha, sector, sizeof sector);
    }
    sha256_final(&sha, digest);
    return sha256_text(digest);
}

static std::string image_sha256(const fs::path& path) {
    if (path_has_extension(path, ".chd")) return chd_sha256(path);
    const std::string digest = sha256_of_file(path);
    return digest.empty() ? complain("cannot fingerprint image", path) : digest;
}

static std::string size_and_time(const fs::path& path) {
    std::error_code error;
    const u64 size = fs::file_size(path, error);
    const auto time = fs::last_write_time(path, error).time_since_epoch().count();
    return fmt::format("{} {}", error ? 0 : size, time);
}

// Takes the place of what was known of the same path before.
static void remember(const fs::path& file, const std::string& digest, const std::string& state,
                     const std::string& name) {
    std::string text = digest + " " + state + " " + name + "\n", line;
    std::ifstream others(file);
    for (size_t kept = 1; kept < IMAGES_KEPT && std::getline(others, line);) {
        if (line.ends_with(" " + name)) continue;
        text += line + "\n";
        kept++;
    }
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    if (const std::string reason = replace_file(file, text); !reason.empty())
        fprintf(stderr, "vantrel: cannot write %s: %s\n", file.c_str(), reason.c_str());
}

std::string disc_fingerprint(const fs::path& disc, const fs::path& cache) {
    std::error_code error;
    const fs::path path = fs::absolute(disc_resolve_image_path(disc).data_path, error).lexically_normal();
    const fs::path file = cache / "fingerprints.txt";
    const std::string state = size_and_time(path), known = " " + state + " " + path.string();
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.size() == 64 + known.size() && line.ends_with(known)) return line.substr(0, 64);
    printf("vantrel: a mod is for one disc image only; reading all of %s\n", path.c_str());
    const std::string digest = image_sha256(path);
    if (!digest.empty() && path.string().find('\n') == std::string::npos) remember(file, digest, state, path);
    return digest;
}

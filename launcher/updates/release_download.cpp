#include "updates/release_download.h"

#include "base/letter_case.h"
#include "updates/install_archive.h"
#include "work/download.h"
#include "work/files.h"

#include <algorithm>

#include "base/checksums.h"
#include "base/file_content.h"
#include "base/replace_file.h"

namespace cvf {

static const size_t digest_length = 64;
static const uint64_t greatest_asset_size = 512 << 20; // whatever the release says

std::string FindSha256InSums(const std::string& sums, const std::string& name) {
    for (size_t start = 0, end = 0; start < sums.size(); start = end + 1) {
        end = std::min(sums.find('\n', start), sums.size());
        std::string_view line = std::string_view(sums).substr(start, end - start);
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.size() < digest_length + 2 || line[digest_length] != ' ') continue;
        const std::string_view digest = line.substr(0, digest_length);
        if (digest.find_first_not_of("0123456789abcdefABCDEF") != digest.npos) continue;
        line.remove_prefix(digest_length + 1);
        if (line[0] == '*' || line[0] == ' ') line.remove_prefix(1); // read as binary, or as text
        if (line == name) return ascii_lower(digest);
    }
    return "";
}

// A list of releases that came safely doesn't lead to files that anybody on the way can exchange.
static bool IsSafeAddress(const UpdaterConfig& config, const std::string& url) {
    return url.starts_with("https://") || !config.api_base.starts_with("https://");
}

static std::string FetchDigest(Task& task, const UpdaterConfig& config, const Release& release,
                               std::string* digest) {
    if (release.sums_url.empty()) {
        config.Log("the release has no SHA256SUMS.txt");
        return failed_check_text;
    }
    std::string sums;
    const std::string failure = Download(release.sums_url, sums, &task);
    if (!failure.empty()) return failure;
    *digest = FindSha256InSums(sums, release.asset_name);
    if (!digest->empty()) return "";
    config.Log("SHA256SUMS.txt has no line for " + release.asset_name);
    return failed_check_text;
}

static bool ReadEarlier(const std::filesystem::path& earlier, const Release& release,
                        const std::string& digest, std::string* bytes) {
    const long long size = earlier.empty() ? -1 : FileSize(earlier.string());
    if (size < 0 || (release.asset_size && release.asset_size != (uint64_t)size)) return false;
    if (sha256_of_file(earlier) != digest) return false;
    *bytes = file_content(earlier);
    return sha256_of(bytes->data(), bytes->size()) == digest; // it may have changed meanwhile
}

static std::string CheckDownload(const UpdaterConfig& config, const Release& release,
                                 const std::string& digest, const std::string& bytes) {
    if (release.asset_size && release.asset_size != bytes.size()) {
        config.Log("the download is " + std::to_string(bytes.size()) + " bytes, the release lists " +
                   std::to_string(release.asset_size));
        return failed_check_text;
    }
    if (sha256_of(bytes.data(), bytes.size()) == digest) return "";
    config.Log("the download's sha256 does not match SHA256SUMS.txt");
    return failed_check_text;
}

std::string DownloadReleaseAsset(Task& task, const UpdaterConfig& config, const Release& release,
                                 const std::filesystem::path& earlier, std::string* bytes) {
    task.SetStatus("Downloading version " + release.version);
    if (!IsSafeAddress(config, release.asset_url) ||
        (!release.sums_url.empty() && !IsSafeAddress(config, release.sums_url))) {
        config.Log("the release's files have no safe address");
        return failed_check_text;
    }
    std::string digest;
    std::string failure = FetchDigest(task, config, release, &digest);
    if (!failure.empty()) return failure;
    if (ReadEarlier(earlier, release, digest, bytes)) {
        config.Log("using the checked download from an earlier try");
        return "";
    }
    const uint64_t greatest_size =
        std::min(release.asset_size ? release.asset_size : greatest_asset_size, greatest_asset_size);
    failure = Download(release.asset_url, *bytes, &task, greatest_size);
    if (!failure.empty() && bytes->size() <= greatest_size) return failure;
    task.SetStatus("Checking the download");
    task.done = 0;
    task.total = -1;
    return CheckDownload(config, release, digest, *bytes);
}

std::string DownloadUpdateArchive(Task& task, const UpdaterConfig& config, const Release& release,
                                  std::filesystem::path* archive) {
    std::string failure = MakeUpdateWorkDir(config);
    if (!failure.empty()) return failure;
    *archive = std::filesystem::path(AbsolutePath(UpdateWorkDir(config))) / "update.zip";
    std::string bytes;
    failure = DownloadReleaseAsset(task, config, release, *archive, &bytes);
    if (!failure.empty()) return failure;
    return replace_file(*archive, bytes).empty() ? "" : "Could not save the download. Is the disk full?";
}

} // namespace cvf

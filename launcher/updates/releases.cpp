#include "updates/releases.h"

#include "updates/versions.h"
#include "work/download.h"
#include "work/json.h"

#include <algorithm>

namespace cvf {

using Members = std::vector<JsonMember>;

bool MatchGlob(std::string_view name, std::string_view pattern) {
    if (pattern.empty()) return false;
    size_t at = 0, in_pattern = 0, star = pattern.npos, star_end = 0;
    while (at < name.size()) {
        if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
            star = in_pattern++;
            star_end = at;
        } else if (in_pattern < pattern.size() && pattern[in_pattern] == name[at]) {
            in_pattern++, at++;
        } else if (star != pattern.npos) { // the last star takes one byte more
            in_pattern = star + 1;
            at = ++star_end;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

static bool IsTrue(const Members& members, const char* key) {
    const JsonValue* value = FindJsonMember(members, key);
    return value && value->kind == JsonKind::Bool && value->boolean;
}

static uint64_t ReadSize(const Members& asset) {
    const JsonValue* size = FindJsonMember(asset, "size");
    const bool usable = size && size->kind == JsonKind::Number && size->number > 0 && size->number < 1e18;
    return usable ? (uint64_t)size->number : 0;
}

static void ReadAssets(const JsonValue& assets, const std::string& pattern, Release& release) {
    for (const JsonValue& asset : assets.items) {
        const std::string name = JsonMemberString(asset.members, "name");
        const std::string url = JsonMemberString(asset.members, "browser_download_url");
        if (name == "SHA256SUMS.txt") release.sums_url = url;
        if (!release.asset_url.empty() || !MatchGlob(name, pattern)) continue;
        release.asset_name = name;
        release.asset_url = url;
        release.asset_size = ReadSize(asset.members);
    }
}

// Nothing for a release that can't be offered.
static std::optional<Release> ReadRelease(const Members& members, const std::string& pattern,
                                          const std::string& tag_prefix, bool include_prereleases) {
    Release release;
    release.version = JsonMemberString(members, "tag_name");
    if (release.version.starts_with(tag_prefix)) release.version.erase(0, tag_prefix.size());
    if (release.version.empty() || release.version[0] < '0' || release.version[0] > '9') return {};
    // No tag has blanks. The settings wouldn't keep them, and it would be installed at every start.
    if (std::ranges::any_of(release.version, [](char c) { return (unsigned char)c <= ' ' || c == 127; }))
        return {};
    if (IsTrue(members, "draft")) return {};
    const bool is_prerelease = IsTrue(members, "prerelease") || IsPrereleaseVersion(release.version);
    if (is_prerelease && !include_prereleases) return {};
    release.page_url = JsonMemberString(members, "html_url");
    if (const JsonValue* assets = FindJsonMember(members, "assets")) ReadAssets(*assets, pattern, release);
    if (release.asset_url.empty()) return {};
    return release;
}

std::optional<Release> ParseReleases(const std::string& body, const std::string& asset_pattern,
                                     const std::string& tag_prefix, bool include_prereleases, bool* is_list) {
    JsonValue document;
    const bool is_json = ParseJson(body, &document);
    const bool is_array = is_json && document.kind == JsonKind::Array;
    const std::vector<JsonValue> list = is_array  ? std::move(document.items)
                                        : is_json ? std::vector<JsonValue>{document}
                                                  : std::vector<JsonValue>();
    const auto is_release = [](const JsonValue& value) {
        return !JsonMemberString(value.members, "tag_name").empty();
    };
    if (is_list) *is_list = (is_array && list.empty()) || std::ranges::any_of(list, is_release);
    std::optional<Release> newest;
    for (const JsonValue& value : list) {
        auto release = ReadRelease(value.members, asset_pattern, tag_prefix, include_prereleases);
        if (release && (!newest || CompareVersions(release->version, newest->version) > 0))
            newest = std::move(release);
    }
    return newest;
}

std::optional<Release> FetchLatestRelease(const UpdaterConfig& config, Task& task, const std::string& repo,
                                          bool beta, std::string* failure) {
    std::string body;
    *failure = Download(config.api_base + "/repos/" + repo + "/releases?per_page=20", body, &task);
    if (!failure->empty()) {
        config.Log(repo + ": " + *failure);
        return {};
    }
    bool is_list;
    auto release = ParseReleases(body, config.asset_pattern, config.tag_prefix, beta, &is_list);
    if (!is_list) config.Log(repo + ": " + (*failure = "the answer is no list of releases"));
    if (release) release->channel = beta ? "beta" : "stable";
    return release;
}

std::optional<Release> PickChannelRelease(const std::string& channel, bool channel_changed,
                                          const std::string& current_version,
                                          const std::optional<Release>& stable,
                                          const std::optional<Release>& beta) {
    const auto offered = [&](const std::optional<Release>& release) {
        if (!release) return false;
        const int order = CompareVersions(release->version, current_version);
        return order > 0 || (channel_changed && order < 0);
    };
    const bool is_beta = channel == "beta";
    if (channel_changed || !is_beta) {
        const std::optional<Release>& only = is_beta ? beta : stable;
        return offered(only) ? only : std::nullopt;
    }
    if (!offered(beta)) return offered(stable) ? stable : std::nullopt;
    return offered(stable) && CompareVersions(stable->version, beta->version) > 0 ? stable : beta;
}

static std::string DescribeCheck(const std::optional<Release>& found, const std::string& channel,
                                 bool channel_changed, const std::string& current_version) {
    if (found && channel_changed)
        return "Version " + found->version + " is the newest on the " + channel + " channel.";
    if (found) return "Version " + found->version + " is out. You have version " + current_version + ".";
    if (channel == "beta" && channel_changed)
        return "There is no beta right now, so you stay on version " + current_version +
               ". The next beta is offered as soon as it is out.";
    return "You have the newest version (" + current_version + ").";
}

std::string CheckForUpdates(Task& task, const UpdaterConfig& config, std::string channel,
                            bool channel_changed, UpdateCheckResult* result) {
    task.SetStatus("Checking for updates");
    if (channel != "beta" || config.beta_repo.empty()) channel = "stable";
    const bool is_beta = channel == "beta";
    std::string failure, beta_failure;
    const auto stable = FetchLatestRelease(config, task, config.repo, false, &failure);
    if (task.cancel) return "Cancelled.";
    std::optional<Release> beta;
    if (is_beta) beta = FetchLatestRelease(config, task, config.beta_repo, true, &beta_failure);
    if (task.cancel) return "Cancelled.";
    const auto found = PickChannelRelease(channel, channel_changed, config.current_version, stable, beta);
    // That there is nothing new is known only when every answer has come.
    if (!found && failure == needs_curl) return needs_curl;
    if (!found && !(failure.empty() && beta_failure.empty()))
        return "Could not check for updates. Check your internet connection and try again.";
    config.Log(channel + ": stable " + (stable ? stable->version : "none") + ", beta " +
               (beta      ? beta->version
                : is_beta ? "none"
                          : "not asked") +
               ", this is " + config.current_version);
    if (result) *result = {found, DescribeCheck(found, channel, channel_changed, config.current_version)};
    return "";
}

void StartUpdateCheck(UpdatesState& state, const UpdaterConfig& config, const std::string& channel,
                      bool channel_changed) {
    if (state.task.state == Running || state.installing || state.installed) return;
    state.check = {};
    state.status = config.repo.empty() ? "Updates are off in this build." : "";
    if (config.repo.empty()) return;
    state.checking = state.task.Start("Checking for updates", [=, &state](Task& task) {
        return CheckForUpdates(task, config, channel, channel_changed, &state.check);
    });
}

} // namespace cvf

// Finds the release that an update would install: asks the server for the list of releases, reads it
// and compares versions.
#pragma once

#include "updates/self_update.h"
#include "updates/updater_config.h"

#include <string_view>

namespace cvf {

bool MatchGlob(std::string_view name, std::string_view pattern); // "*" stands for any bytes, or none

// The newest release of a list that has a matching file; its channel stays empty. `is_list` tells whether the
// text is a list of releases at all, and no page that some network puts in its place.
std::optional<Release> ParseReleases(const std::string& body, const std::string& asset_pattern,
                                     const std::string& tag_prefix, bool include_prereleases,
                                     bool* is_list = nullptr);

// `failure` tells why nothing is known of any release.
std::optional<Release> FetchLatestRelease(const UpdaterConfig& config, Task& task, const std::string& repo,
                                          bool beta, std::string* failure);

// After a change of the channel its release is offered even when it is older.
std::optional<Release> PickChannelRelease(const std::string& channel, bool channel_changed,
                                          const std::string& current_version,
                                          const std::optional<Release>& stable,
                                          const std::optional<Release>& beta);

// A task's body. `result` may be null.
std::string CheckForUpdates(Task& task, const UpdaterConfig& config, std::string channel,
                            bool channel_changed, UpdateCheckResult* result);

// Not while a check or an install runs, nor after an install. Without a repository nothing is asked for.
void StartUpdateCheck(UpdatesState& state, const UpdaterConfig& config, const std::string& channel,
                      bool channel_changed);

} // namespace cvf

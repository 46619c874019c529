#include "app/options.h"

#include "work/hub.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <map>
#include <sstream>

namespace cvf::hub {

static std::vector<dash::NavAction> ParsePresses(const std::string& text) {
    static const std::vector<std::string> names = {"up", "down", "left", "right", "a",    "b",
                                                   "x",  "y",    "lb",   "rb",    "start"};
    std::vector<dash::NavAction> presses;
    std::istringstream words(text);
    for (std::string word; std::getline(words, word, ',');) {
        const auto found = std::find(names.begin(), names.end(), word);
        if (found != names.end()) presses.push_back((dash::NavAction)(found - names.begin()));
    }
    return presses;
}

static int Number(const char* text) { return std::atoi(text); }

// Options that are unknown, or lack their values at the end, are passed over.
Options ParseOptions(int count, char** words) {
    Options options;
    struct Option {
        int values;
        std::function<void(char**)> take;
    };
    const std::map<std::string, Option> known = {
        {"--view", {1, [&](char** value) { options.view = *value; }}},
        {"--hover", {1, [&](char** value) { options.hover = Number(*value); }}},
        {"--press", {1, [&](char** value) { options.presses = ParsePresses(*value); }}},
        {"--frames", {1, [&](char** value) { options.frames = Number(*value); }}},
        {"--offline", {0, [&](char**) { options.offline = true; }}},
        {"--test-play",
         {1, [&](char** value) { options.test_play = Number(*value), options.offline = true; }}},
        {"--screenshot", {1, [&](char** value) { options.screenshot = *value; }}},
        {"--test-install",
         {2,
          [&](char** value) {
              options.test_install = Number(value[0]);
              options.test_install_path = value[1];
              options.offline = true;
          }}},
        {"--test-download",
         {1, [&](char** value) { options.test_download = Number(*value), options.offline = true; }}},
        {"--release-server", {1, [&](char** value) { options.release_server = *value; }}},
    };
    const char* server =
        Hub().release_server_env.empty() ? nullptr : std::getenv(Hub().release_server_env.c_str());
    if (server) options.release_server = server;
    for (int i = 1; i < count; i++) {
        const auto found = known.find(words[i]);
        if (found == known.end() || i + found->second.values >= count) continue;
        found->second.take(words + i + 1);
        i += found->second.values;
    }
    return options;
}

} // namespace cvf::hub

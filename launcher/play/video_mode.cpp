/*
 * Picks a native height of the port and a whole factor from 1 to 8 for it, so that the picture
 * suits the window, and stores both with the window's size.
 */
#include "play/video_mode.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

namespace cvf::hub {

static std::vector<int> NativeHeights(const GameInfo& game) {
    std::vector<int> heights;
    for (const char* at = game.native_heights ? game.native_heights : "720"; *at;) {
        heights.push_back(std::atoi(at));
        while (*at && *at++ != ',') {
        }
    }
    // Largest first: where two products are equal, the one found first stays, so 720 * 2 wins over
    // 480 * 3.
    std::sort(heights.begin(), heights.end(), std::greater());
    return heights;
}

bool WriteDefaultVideoMode(const GameInfo& game, SettingsStore& store, int width, int height,
                           bool only_if_unset, int desktop_height) {
    if (only_if_unset && !store.Get("video_mode_height", "").empty()) return true;
    if (only_if_unset && !store.Get("window_height", "").empty()) {
        width = store.GetInt("window_width", 0);
        height = store.GetInt("window_height", 0);
    }
    const int wanted = height ? height : desktop_height > 0 ? desktop_height : 1080;
    int lines = 0, factor = 0;
    for (const int native : NativeHeights(game)) {
        for (int times = 1; times <= 8; times++) {
            // The smallest that fills the window, else the largest.
            const int best = lines * factor, now = native * times;
            // For 1080 wanted and a native 720, 720 is taken first, then 1440 replaces it because
            // 720 is too small; 2160 is passed over.
            if (best < wanted ? now <= best : now < wanted || now >= best) continue;
            lines = native;
            factor = times;
        }
    }
    store.SetInt("window_width", width);
    // A 0 is stored as such; only the search uses the desktop's height.
    store.SetInt("window_height", height);
    store.SetInt("video_mode_width", lines * 16 / 9);
    store.SetInt("video_mode_height", lines);
    store.SetInt("resolution_scale", factor);
    return store.Save();
}

} // namespace cvf::hub

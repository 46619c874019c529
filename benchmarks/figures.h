// What every benchmark uses: time a piece of work as the best of several rounds, print one figure a line.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

inline double seconds_now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Seconds of the fastest round: other load on the machine only ever adds time.
template <typename Work> double best_seconds(int rounds, Work&& work) {
    double best = 1e300;
    for (int round = 0; round < rounds; round++) {
        const double start = seconds_now();
        work();
        best = std::min(best, seconds_now() - start);
    }
    return best;
}

// Names are lower case: the subject, a dot, and what of it.
inline void print_figure(const char* name, double value, const char* unit) {
    std::printf("%-44s %12.4g %s\n", name, value, unit);
    std::fflush(stdout);
}

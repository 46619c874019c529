// Saving must not make the game stutter, neither to memory cards nor for rewind. Both runs keep
// the console's pace.
#include "figures.h"
#include "support/temp_folder.h"

#include <algorithm>
#include <sstream>
#include <vector>

struct Frame {
    double milliseconds; // that the host works on it
    int card_commands;
};

static std::vector<Frame> run(const std::string& program) {
    const TempFolder folder; // and so a new card
    const std::string path = folder.path,
                      folders = " --cards " + path + " --states " + path + " --out " + path;
    if (system((program + " --paced --frames 400" + folders + " >/dev/null 2>&1").c_str()))
        return printf("the guest program did not run\n"), exit(1), std::vector<Frame>();
    std::istringstream lines(folder.read("frame_times.txt"));
    std::vector<Frame> frames;
    for (Frame frame; lines >> frame.milliseconds >> frame.card_commands;) frames.push_back(frame);
    return frames;
}

// Of all frames, or of those with card traffic, against the median.
static void print_longest_frame(const std::string& subject, const std::string& program, bool of_cards) {
    // A frame's work is the same in every run; what other load adds is not.
    std::vector<Frame> frames = run(program);
    for (int round = 1; round < 3; round++) {
        const std::vector<Frame> again = run(program);
        for (size_t i = 0; i < frames.size(); i++)
            frames[i].milliseconds = std::min(frames[i].milliseconds, again.at(i).milliseconds);
    }
    frames.erase(frames.begin(), frames.begin() + 10); // start-up
    double longest = 0;
    std::vector<double> all;
    for (const Frame& frame : frames) {
        all.push_back(frame.milliseconds);
        if (!of_cards || frame.card_commands) longest = std::max(longest, frame.milliseconds);
    }
    std::nth_element(all.begin(), all.begin() + (long)all.size() / 2, all.end());
    const double median = all.at(all.size() / 2);

    // What the player sees: no frame is shorter than the console's.
    constexpr double console = 1000 / 59.94;
    print_figure((subject + ".longest_frame").c_str(), std::max(longest, console) / std::max(median, console),
                 "median frames");
    print_figure((subject + ".work_in_longest_frame").c_str(), longest, "ms");
}

int main() {
    print_longest_frame("saves", GUEST_RUN " " SAVE_EXE, true);
    print_longest_frame("rewind", SAMPLE_RUN " --rewind 9999:1 " SAMPLE_DISC, false);
}

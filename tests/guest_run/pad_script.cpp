/*
 * Turns a text script into pad input. Loading parses each line into a step and ends the program at
 * the first one it can't read; afterwards pad_script_frame applies the steps whose frame number
 * equals the given one. A step isn't repeated, so what it sets holds until another step or other
 * code changes it. Steps of the same frame take effect in the order of the file.
 */
#include "pad_script.h"

#include "ports/pads.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

namespace {

// The position is the bit number in the console's button word: right is bit 5 and cross bit 14, so
// both together are 0x4020.
const char* const buttons[] = {"select", "l3", "r3", "start", "up",       "right",  "down",  "left",
                               "l2",     "r2", "l1", "r1",    "triangle", "circle", "cross", "square"};

struct Step {
    u64 frame;
    u32 port;
    u16 held;
    std::string device; // when that changes instead
    u32 values[4];
};
std::vector<Step> steps;

bool parse(const std::string& line, Step* step) {
    std::istringstream words(line);
    // The subtraction is unsigned, so port 0 wraps to a huge number and is refused along with 3
    // and above.
    if (!(words >> step->frame >> step->port) || step->port - 1 > 1) return false;
    step->held = 0;
    step->device.clear();
    for (std::string word; words >> word;) {
        const u32 count = word == "analog" ? 4 : word == "gun" ? 2 : 0;
        if (count || word == "unplugged") {
            step->device = word;
            for (u32 i = 0; i < count; i++)
                if (!(words >> step->values[i])) return false;
            // A device ends its line; a further word makes the line invalid.
            return (words >> std::ws).eof();
        }
        const auto* button = std::find(std::begin(buttons), std::end(buttons), word);
        if (button == std::end(buttons)) return false;
        step->held |= (u16)(1 << (button - buttons));
    }
    return true;
}

} // namespace

void pad_script_load(const char* path) {
    std::ifstream file(path);
    Step step;
    for (std::string line; std::getline(file, line);) {
        if (line.empty()) continue;
        if (!parse(line, &step)) {
            fprintf(stderr, "guest_run: %s: not understood: %s\n", path, line.c_str());
            exit(1);
        }
        steps.push_back(step);
    }
}

static void plug_in(u32 port, const std::string& device, const u32* values) {
    // Set for each device, so that plugging in something else also takes the gun away.
    pad_set_light_gun(port, device == "gun");
    pad_set_connected(port, device != "unplugged");
    if (device == "analog")
        pad_set_analog_mode(port, 1, (u8)values[0], (u8)values[1], (u8)values[2], (u8)values[3]);
    if (device == "gun") pad_set_light_gun_position(port, (u16)values[0], (u16)values[1]);
}

void pad_script_frame(u64 frame) {
    for (const Step& step : steps) {
        if (step.frame != frame) continue;
        if (step.device.empty())
            pad_set_buttons(step.port - 1, (u16)~step.held);
        else
            plug_in(step.port - 1, step.device, step.values);
    }
}

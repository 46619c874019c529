// The sample game's race without a window, on one core: how much faster than the console, and what
// takes the time.
#include "figures.h"
#include "race_profile.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

static const std::string folder = BUILD_FOLDER "/out/race_bench";

// Processor seconds of one run, in which the game's texts may be looked up for translation.
static double run(u32 frames, bool translated = false) {
    const std::string count = std::to_string(frames), out = folder;
    // A process of its own, so that wait4 reports the time of this run alone.
    const pid_t child = fork();
    if (child == 0) {
        if (!freopen("/dev/null", "w", stdout) || !freopen("/dev/null", "w", stderr)) _exit(1);
        const char* const translations = translated ? SAMPLE_FOLDER : "/";
        execl(RACE_RUN, RACE_RUN, "--frames", count.c_str(), "--out", out.c_str(), "--translate",
              translations, SAMPLE_DISC, nullptr);
        // Reached only when execl failed; _exit keeps the child from running the parent's exit
        // handlers and writing its buffered output again.
        _exit(1);
    }
    int status;
    rusage used;
    if (wait4(child, &status, 0, &used) != child || status)
        return printf("the race did not run\n"), exit(1), 0;
    const auto seconds = [](const timeval& time) { return (double)time.tv_sec + (double)time.tv_usec / 1e6; };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
}

// A stretch of code up to, but without, `end`; the map's key is where it starts.
struct Piece {
    u64 end;
    std::string object;
};

// The linker map names the object of each piece of code, in lines " .text.name 0xADDRESS 0xSIZE OBJECT"; a
// long name stands on a line of its own.
static std::map<u64, Piece> read_map() {
    std::map<u64, Piece> pieces;
    std::ifstream file(RACE_RUN ".map");
    for (std::string line; std::getline(file, line);) {
        if (line.rfind(" .text", 0) != 0) continue;
        std::string name, address, size, object;
        // No address yet means that the name filled the line, and the next one has the rest.
        if (line.find("0x") == std::string::npos) {
            std::string rest;
            std::getline(file, rest);
            line += rest;
        }
        std::istringstream words(line);
        // Empty pieces are left out, since one at the same address could replace a real one.
        if (words >> name >> address >> size >> object && address.rfind("0x", 0) == 0 && size != "0x0") {
            const u64 start = std::stoull(address, nullptr, 16);
            pieces[start] = {start + std::stoull(size, nullptr, 16), object};
        }
    }
    return pieces;
}

// The first row whose text occurs in the object's name wins, so a narrow text must stand before a
// library's: an interpreter object inside libprocessor counts as interpreter. An opening bracket
// ties the text to the start of an archive member's name, as in "libx.a(gte.o)".
static std::string part_of(const std::string& object) {
    static const std::vector<std::pair<const char*, const char*>> parts = {
        {"event_ring", "diagnostics"},
        {"trace", "diagnostics"},
        {"diagnostics", "diagnostics"},
        {"_log", "diagnostics"},
        {"fingerprints", "diagnostics"},
        {"game_entry", "diagnostics"},
        {"audio_stats", "diagnostics"},
        {"sample_module", "compiled_game"},
        {"openbios_module", "compiled_bios"},
        {"interpreter", "interpreter"},
        {"(gte", "geometry"},
        {"perspective", "geometry"},
        {"precision", "geometry"},
        {"(dma", "dma"},
        {"libgpu", "graphics"},
        {"(spu", "sound"},
        {"(mdec", "movies"},
        {"(cdrom", "disc"},
        {"chd", "disc"},
        {"disc_image", "disc"},
        {"libports", "pads_and_cards"},
        {"libboard", "memory_time_interrupts"},
        {"libbus", "memory_time_interrupts"},
        {"libprocessor", "memory_time_interrupts"}};
    for (const auto& [text, part] : parts)
        if (object.find(text) != std::string::npos) return part;
    return "rest";
}

static void print_shares() {
    const std::map<u64, Piece> pieces = read_map();
    std::ifstream file(folder + "/" + PROFILE_FILE, std::ios::binary);
    std::map<std::string, u32> counts;
    u32 total = 0;
    for (u64 address; file.read((char*)&address, sizeof address); total++) {
        // upper_bound finds the first piece behind the address, so the one before it is the
        // candidate. With pieces from 0x1000 to 0x1080 and from 0x1100 on, address 0x1090 lies
        // past the end of the first and counts as rest.
        auto piece = pieces.upper_bound(address);
        const bool found = piece != pieces.begin() && address < (--piece)->second.end;
        counts[found ? part_of(piece->second.object) : "rest"]++;
    }
    // An empty profile leaves counts empty, so nothing is divided by 0.
    for (const auto& [part, count] : counts)
        print_figure(("race.share." + part).c_str(), 100.0 * count / total, "%");
}

// Set in this process and inherited by the runs that fork from it.
static void set(const char* variable, bool on) { on ? setenv(variable, "1", 1) : unsetenv(variable); }

// How fast the race is with a mod's hooks where nothing runs, against without.
static void print_hook_cost(const char* name, bool interpreted, u32 frames) {
    set("PSX_FORCE_INTERP", interpreted);
    double seconds[2][2] = {{1e9, 1e9}, {1e9, 1e9}}; // hooked; up to the race, and through it
    for (int i = 0; i < 3; i++)
        for (const bool hooked : {false, true})
            for (const bool whole : {false, true}) {
                set("RACE_HOOK", hooked);
                double& best = seconds[hooked][whole];
                best = std::min(best, run(FIRST_RACE_FRAME + whole * frames));
            }
    set("RACE_HOOK", false);
    set("PSX_FORCE_INTERP", false);
    // The run up to the race is subtracted from both, which leaves the race alone: 4 s and 10 s
    // without hooks, 4 s and 12 s with them, give 6 / 8 = 0.75.
    print_figure(name, (seconds[0][1] - seconds[0][0]) / (seconds[1][1] - seconds[1][0]), "x without hooks");
}

int main() {
    constexpr u32 frames = 3000;
    constexpr double frames_per_second = 59.94;
    double start = 1e9, whole = 1e9, translated = 1e9;
    for (int i = 0; i < 3; i++) {
        start = std::min(start, run(FIRST_RACE_FRAME));
        whole = std::min(whole, run(FIRST_RACE_FRAME + frames));
        translated = std::min(translated, run(FIRST_RACE_FRAME + frames, true));
    }
    // 3000 frames last 50.05 s on the console; if they take 5 s here, the figure is about 10.
    print_figure("race.speed", frames / frames_per_second / (whole - start), "x real time");
    print_figure("race.translated", translated / whole, "x the time");
    print_hook_cost("race.hooked", false, frames);
    print_hook_cost("race.hooked_interpreted", true, frames / 10);
    // Each run writes its profile anew, so print_shares sees the last one alone, and the longest
    // has to come last.
    run(FIRST_RACE_FRAME + 5 * frames); // for more samples
    print_shares();
}

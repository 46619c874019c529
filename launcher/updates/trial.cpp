#include "updates/trial.h"

#include "work/programs.h"

#include <chrono>
#include <sstream>
#include <unistd.h>

namespace cvf {

static const std::chrono::seconds longest_trial(120); // an AppImage may have to unpack itself first

static const int cannot_execute = 126; // the shell's status

// Its other words are warnings, as about libraries that Steam wants to have loaded before all others.
static bool NamesMissingLibrary(const std::string& report) {
    std::istringstream lines(report);
    for (std::string line; std::getline(lines, line);)
        if (line.ends_with(" => not found") || line.find("' not found (required by ") != line.npos)
            return true;
    return false;
}

static ProgramEnd Trace(Task& task, const std::filesystem::path& program, std::string& report) {
    report.clear();
    const auto end = std::chrono::steady_clock::now() + longest_trial;
    return RunProgram(
        {.arguments = {"sh", "-c", "LD_TRACE_LOADED_OBJECTS=1 exec \"$0\" 2>&1", program}},
        [&](std::string_view piece) { report += piece; },
        [&] { return task.cancel || std::chrono::steady_clock::now() > end; });
}

Trial TryProgram(Task& task, const std::filesystem::path& program) {
    std::string report;
    ProgramEnd end = Trace(task, program, report);
    // For a moment, what other threads are just starting may still hold the file open for writing.
    for (int tries = 0; end.status == cannot_execute && tries < 20 && !task.cancel; tries++) {
        usleep(100000);
        end = Trace(task, program, report);
    }
    if (NamesMissingLibrary(report)) return Trial::LacksLibraries;
    return end.status == 0 && !end.cancelled ? Trial::Starts : Trial::Fails;
}

} // namespace cvf

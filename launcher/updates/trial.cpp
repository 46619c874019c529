#include "updates/trial.h"

#include "work/programs.h"

#include <chrono>
#include <sstream>

namespace cvf {

static const std::chrono::seconds longest_trial(120); // an AppImage may have to unpack itself first

// Its other words are warnings, as about libraries that Steam wants to have loaded before all others.
static bool NamesMissingLibrary(const std::string& report) {
    std::istringstream lines(report);
    for (std::string line; std::getline(lines, line);)
        if (line.ends_with(" => not found") || line.find("' not found (required by ") != line.npos)
            return true;
    return false;
}

Trial TryProgram(Task& task, const std::filesystem::path& program) {
    std::string report;
    const auto start = std::chrono::steady_clock::now();
    const ProgramEnd end = RunProgram(
        {.arguments = {"sh", "-c", "LD_TRACE_LOADED_OBJECTS=1 exec \"$0\" 2>&1", program}},
        [&](std::string_view piece) { report += piece; },
        [&] { return task.cancel || std::chrono::steady_clock::now() > start + longest_trial; });
    if (NamesMissingLibrary(report)) return Trial::LacksLibraries;
    return end.status == 0 && !end.cancelled ? Trial::Starts : Trial::Fails;
}

} // namespace cvf

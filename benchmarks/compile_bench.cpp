// Processor time that the C compiler takes for the code of a game, measured with a part of the sample game's.
#include "base/types.h"
#include "figures.h"
#include "support/files.h"

#include <cstdlib>
#include <string>
#include <sys/resource.h>

namespace {

double compiler_seconds() {
    rusage used;
    getrusage(RUSAGE_CHILDREN, &used);
    return (double)(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
           (double)(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

// As the build does it: from its list of commands.
std::string command_for(const std::string& source) {
    const std::string commands = read_file(BUILD_FOLDER "/compile_commands.json");
    const std::string begin = "\"command\": \"";
    const size_t end = commands.find(source + "\",");
    const size_t start = end == std::string::npos ? end : commands.rfind(begin, end);
    return start == std::string::npos
               ? ""
               : commands.substr(start + begin.size(), end + source.size() - start - begin.size());
}

u32 instructions_in(const std::string& source) {
    const std::string text = read_file(source), once = "read_registers(ctx,"; // stands for each of them
    u32 count = 0;
    for (size_t at = 0; (at = text.find(once, at)) != std::string::npos; at += once.size()) count++;
    return count;
}

} // namespace

int main() {
    const std::string command = command_for(GENERATED_SOURCE);
    const double before = compiler_seconds();
    if (command.empty() || system(("cd " BUILD_FOLDER " && " + command + " -o /dev/null").c_str()) != 0)
        return 1;
    print_figure("compile.10000_instructions",
                 (compiler_seconds() - before) * 1e4 / instructions_in(GENERATED_SOURCE), "s");
}

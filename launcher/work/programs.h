// Every program that the launcher starts is started here: its arguments are a list that no shell reads, and
// it inherits none of the launcher's files but the one it is meant to have.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace cvf {

// What started this launcher may name libraries of its own there, as Steam does. They are for games: programs
// of this system are left without them.
inline const std::vector<std::string> for_games_only = {"LD_LIBRARY_PATH"};

struct ProgramStart {
    std::vector<std::string>
        arguments;           // the first names the program; without a slash it is looked up in PATH
    std::string folder = {}; // to run in; empty: the launcher's
    std::vector<std::string> without = {}; // variables of the launcher's environment that are not for it
    int kept_file = -1;                    // an open file of the launcher that it gets as its file 3
    bool quiet = false;                    // what it prints is for nobody
};

struct ProgramEnd {
    int start_error = 0; // errno of a start that failed
    int status = -1;     // as shells count: the exit status, or 128 and the signal that ended it
    bool cancelled = false;
};

// The new program's process, or -1 with errno. Its output goes to `output` if that is a file. The caller
// waits for it.
pid_t StartProgram(const ProgramStart& start, int output = -1);
int ShellStatus(int wait_status);

// Starts a program that goes its own way: nobody hears of its end.
bool StartAndForget(const ProgramStart& start);

// Runs a program to its end and hands on what it prints. It is ended, with what it has started, as soon as
// `cancelled` says so, which is asked after each piece of output and 20 times a second.
ProgramEnd RunProgram(const ProgramStart& start, const std::function<void(std::string_view)>& output,
                      const std::function<bool()>& cancelled = {});

// For a launcher that ends where it stands: whatever runs in other threads is cancelled, and so is what they
// start from now on.
void EndPrograms();

} // namespace cvf

/*
 * Starts other programs and follows them to their end. StartProgram sets up files, signals and
 * environment for both ways of use: StartAndForget collects ended children only at a later start,
 * while RunProgram hands on the output until its pipe closes and then waits for the exit. A child
 * leads its own process group, which EndProgram signals as a whole. EndPrograms raises a flag that
 * the loops of RunProgram look at, whatever thread they are in, and waits for their count to fall.
 */
#include "work/programs.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace cvf {

static const int ask_interval_ms = 50;

// The pointers lead into `texts`, which has to outlive the result unchanged. The null marks the
// end for posix_spawnp.
static std::vector<char*> Pointers(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

static std::vector<char*> Environment(const std::vector<std::string>& without) {
    std::vector<char*> kept;
    for (char** entry = environ; *entry; entry++) {
        const std::string_view text = *entry;
        // Whole names are compared: "PATH" drops "PATH=/bin" but keeps "PATH_EXTRA=1".
        const std::string_view name = text.substr(0, text.find('='));
        if (std::find(without.begin(), without.end(), name) == without.end()) kept.push_back(*entry);
    }
    kept.push_back(nullptr);
    return kept;
}

static void ChooseFiles(posix_spawn_file_actions_t* actions, const ProgramStart& start, int output) {
    // The child carries these actions out in the order they are added. `output` is copied before
    // `kept_file` takes number 3, which `output` itself may have, and both before the rest is
    // closed.
    posix_spawn_file_actions_addopen(actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    if (output >= 0)
        posix_spawn_file_actions_adddup2(actions, output, STDOUT_FILENO);
    else if (start.quiet)
        posix_spawn_file_actions_addopen(actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    if (start.quiet) posix_spawn_file_actions_addopen(actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    if (start.kept_file >= 0) posix_spawn_file_actions_adddup2(actions, start.kept_file, 3);
    posix_spawn_file_actions_addclosefrom_np(actions, start.kept_file >= 0 ? 4 : 3);
    if (!start.folder.empty()) posix_spawn_file_actions_addchdir_np(actions, start.folder.c_str());
}

// A process group of its own, so that it can be ended together with what it starts.
static void ChooseAttributes(posix_spawnattr_t* attributes) {
    sigset_t signals;
    sigemptyset(&signals);
    // The mask is set while the set is still empty, so the child starts with no signal blocked.
    // SIGPIPE joins only for the defaults, because an ignored signal would stay ignored in the new
    // program.
    posix_spawnattr_setsigmask(attributes, &signals);
    sigaddset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(attributes, &signals);
    // 0 makes the child's own process id the id of its group.
    posix_spawnattr_setpgroup(attributes, 0);
    posix_spawnattr_setflags(attributes,
                             POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
}

pid_t StartProgram(const ProgramStart& start, int output) {
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_init(&attributes);
    ChooseFiles(&actions, start, output);
    ChooseAttributes(&attributes);
    pid_t process = -1;
    const int error = posix_spawnp(&process, start.arguments.at(0).c_str(), &actions, &attributes,
                                   Pointers(start.arguments).data(), Environment(start.without).data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    // posix_spawnp returns its error instead of setting errno. Stored last, it cannot be
    // overwritten by the clean-up above.
    errno = error;
    return error ? -1 : process;
}

// As shells count: exit code 3 stays 3, an end by SIGKILL gives 128 + 9 = 137.
int ShellStatus(int wait_status) {
    return WIFSIGNALED(wait_status) ? 128 + WTERMSIG(wait_status) : WEXITSTATUS(wait_status);
}

bool StartAndForget(const ProgramStart& start) {
    static std::mutex mutex;
    static std::vector<pid_t> started; // the ended ones are cleared away at the next start
    std::lock_guard lock(mutex);
    // waitpid gives 0 for a child that still runs; one that has ended, or can no longer be asked
    // about, leaves the list.
    std::erase_if(started, [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
    const pid_t process = StartProgram(start);
    if (process > 0) started.push_back(process);
    return process > 0;
}

// Hands on one piece of output, if there is any within the interval; false at its end.
static bool PassOutput(int pipe, const std::function<void(std::string_view)>& output) {
    pollfd wait = {pipe, POLLIN, 0};
    // Silence counts as open output, so the caller gets to look for a cancellation every 50 ms. A
    // closed pipe wakes poll too, and read then gives 0.
    if (poll(&wait, 1, ask_interval_ms) <= 0) return true;
    static thread_local char block[65536];
    const ssize_t count = read(pipe, block, sizeof(block));
    if (count > 0 && output) output({block, (size_t)count});
    return count > 0 || (count < 0 && errno == EINTR);
}

// An end that nobody can tell us about counts as a failure.
static bool HasEnded(pid_t process, int* wait_status) {
    const pid_t ended = waitpid(process, wait_status, WNOHANG);
    if (ended < 0) *wait_status = W_EXITCODE(127, 0);
    return ended != 0;
}

// Asks the whole group to end, hence the negative id, and allows 50 times 10 ms before it is
// killed.
static int EndProgram(pid_t process) {
    int wait_status = 0;
    kill(-process, SIGTERM);
    for (int tries = 0; tries < 50; tries++) {
        if (HasEnded(process, &wait_status)) return wait_status;
        usleep(10000);
    }
    kill(-process, SIGKILL);
    waitpid(process, &wait_status, 0);
    return wait_status;
}

static std::atomic<bool> all_end = false;
static std::atomic<int> running_programs = 0;

// Waits for a second at most, longer than the half second EndProgram grants. The flag stays up, so
// RunProgram ends at once whatever it starts later.
void EndPrograms() {
    all_end = true;
    for (int tries = 0; tries < 100 && running_programs > 0; tries++) usleep(10000);
}

ProgramEnd RunProgram(const ProgramStart& start, const std::function<void(std::string_view)>& output,
                      const std::function<bool()>& cancelled) {
    ProgramEnd end;
    int pipe[2];
    // Closed on exec, so that a program started meanwhile by another thread does not hold the pipe
    // open.
    if (pipe2(pipe, O_CLOEXEC) != 0) {
        end.start_error = errno;
        return end;
    }
    running_programs++;
    const pid_t process = StartProgram(start, pipe[1]);
    if (process < 0) end.start_error = errno;
    // While our own copy of the writing end is open, the reading end would never report the end of
    // the output.
    close(pipe[1]);
    int wait_status = 0;
    bool printing = true, running = process > 0;
    while (running) {
        if (all_end || (cancelled && cancelled())) {
            end.cancelled = true;
            wait_status = EndProgram(process);
            break;
        }
        // The exit is asked for only after the output has ended, so that nothing printed last is
        // lost. A program may close its output and run on, hence the short sleeps.
        if (printing)
            printing = PassOutput(pipe[0], output);
        else if (HasEnded(process, &wait_status))
            running = false;
        else
            usleep(2000);
    }
    running_programs--;
    close(pipe[0]);
    if (process > 0) end.status = ShellStatus(wait_status);
    return end;
}

} // namespace cvf

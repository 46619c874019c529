// Outcomes of background jobs, and programs run by them.
#include "work/files.h"
#include "work/programs.h"
#include "work/task.h"

#include "support/temp_folder.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

using namespace cvf;
using namespace std::chrono_literals;

// Runs jobs through Task and programs through RunProgram, and checks the state and text they leave
// behind. A job's text is its result: empty means success, and TakeResult hands the outcome over
// once, returning 0 when there is none to take. WaitFor polls it until then, so it needs a job
// that was started and whose outcome nobody has taken. The copying test uses a Task without
// starting it, just for its cancel flag and progress.
static int WaitFor(Task& task, std::string* result) {
    int state;
    while ((state = task.TakeResult(result)) == 0) std::this_thread::sleep_for(1ms);
    return state;
}

TEST(Task, TellsHowItsJobEnded) {
    // An exception becomes the job's text, with a fixed one for what isn't a std::exception; the
    // empty body throws when it is called. After a cancel an empty text still means Done, since
    // the work was finished.
    const struct {
        std::function<std::string(Task&)> body;
        bool cancel;
        int state;
        std::string result;
    } cases[] = {
        {[](Task&) { return ""; }, false, Done, ""},
        {[](Task&) { return "No disc."; }, false, Failed, "No disc."},
        {[](Task&) -> std::string { throw std::runtime_error("odd"); }, false, Failed, "odd"},
        {[](Task&) -> std::string { throw 5; }, false, Failed, "Unexpected error"},
        {{}, false, Failed, std::bad_function_call().what()},
        {[](Task&) { return "Cancelled."; }, true, Cancelled, "Cancelled."},
        {[](Task&) { return ""; }, true, Done, ""}, // Cancel came in its last steps
    };
    Task task;
    for (const auto& each : cases) {
        std::string result = "untouched";
        // From the second case on this also shows that the outcome before was handed over only
        // once.
        EXPECT_EQ(task.TakeResult(&result), 0);
        EXPECT_EQ(result, "untouched");
        // The job waits for go, so that the refused second start and the cancel surely meet a
        // running one. WaitFor below keeps go alive until the job is through with it.
        std::atomic<bool> go = false;
        ASSERT_TRUE(task.Start("Working", [&](Task& running) {
            while (!go) std::this_thread::yield();
            return each.body(running);
        }));
        EXPECT_FALSE(task.Start("Another", each.body));
        EXPECT_EQ(task.Status(), "Working");
        task.cancel = each.cancel;
        go = true;
        EXPECT_EQ(WaitFor(task, &result), each.state);
        EXPECT_EQ(result, each.result);
    }
}

TEST(Task, ForgetsAnOutcomeThatNobodyTookAndStopsWithItsOwner) {
    std::atomic<bool> stopped = false;
    {
        Task task;
        task.Start("", [](Task&) { return "Forgotten."; });
        while (task.state == Running) std::this_thread::yield();
        // The outcome of the first job is still there, and a new start must replace it instead of
        // being refused.
        EXPECT_TRUE(task.Start("", [&](Task& running) {
            while (!running.cancel) std::this_thread::yield();
            stopped = true;
            return "Cancelled.";
        }));
        EXPECT_LT(task.Progress(), 0);
        task.done = 5;
        task.total = 10;
        EXPECT_EQ(task.Progress(), 0.5f);
    }
    // The job leaves its loop only when cancel is set, so the Task's destructor has to set it and
    // wait for the job. That is also why stopped is declared outside the block.
    EXPECT_TRUE(stopped);
}

TEST(Programs, GetTheirArgumentsAsTheyAreAndNoOpenFiles) {
    TempFolder folder;
    const int open_file = open("/dev/zero", O_RDONLY); // without O_CLOEXEC
    const int kept = open((folder.path / "lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    setenv("HIDDEN_FROM_IT", "1", 1);
    std::string text;
    const auto take = [&](std::string_view piece) { text += piece; };
    // The script prints its arguments, the hidden variable and its folder, each followed by a bar,
    // then the files it has open from number 3 on. The second "sh" is only the script's $0.
    const ProgramEnd end = RunProgram(
        {.arguments =
             {"sh", "-c",
              "printf '%s|' \"$@\" \"$HIDDEN_FROM_IT\" \"$PWD\"; cd /proc/$$/fd; for f in [3-9]* ; do printf '%s>' $f; readlink $f; done; exit 3",
              "sh", "$(id)", "a 'b", "", "*"},
         .folder = folder.path,
         .without = {"HIDDEN_FROM_IT"},
         .kept_file = kept},
        take);
    EXPECT_EQ(end.status, 3);
    const std::string path = folder.path;
    // The two bars after "a 'b" show that the empty argument arrived, and the two after the star
    // that the variable was gone. The first open file is number 3, the kept lock.
    EXPECT_EQ(text.substr(0, text.find('>')), "$(id)|a 'b||*||" + path + "|3");
    EXPECT_NE(text.find("3>" + path + "/lock\n"), std::string::npos);
    EXPECT_EQ(text.find("/dev/zero"), std::string::npos) << text;
    close(open_file);
    close(kept);
}

TEST(Programs, TellEveryKindOfEnd) {
    EXPECT_EQ(RunProgram({.arguments = {"/missing/program"}}, {}).start_error, ENOENT);
    // A program ended by a signal reports 128 plus its number, here 128 + 9 = 137.
    EXPECT_EQ(RunProgram({.arguments = {"sh", "-c", "kill -KILL $$"}}, {}).status, 128 + SIGKILL);
    std::atomic<bool> stop = false;
    std::string child;
    const auto read_child = [&](std::string_view piece) {
        child += piece;
        // The shell prints the number of its sleeping child on one line, so cancelling waits until
        // that line is complete.
        stop = child.ends_with("\n");
    };
    const auto start = std::chrono::steady_clock::now();
    // An ignored TERM is passed on to the sleep as well, so neither process ends by being asked
    // politely.
    const ProgramEnd end =
        RunProgram({.arguments = {"sh", "-c", "trap '' TERM; sleep 60 & echo $!; wait; wait"}}, read_child,
                   [&] { return stop.load(); });
    EXPECT_TRUE(end.cancelled);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 50s);
    // What it had started goes too, or at most waits for somebody to ask how it ended.
    const auto is_gone = [path = "/proc/" + child.substr(0, child.size() - 1) + "/stat"] {
        // A process that has ended but wasn't waited for keeps its entry, with the state Z behind
        // the name in brackets.
        const std::string stat = read_file(path);
        return stat.empty() || stat.find(") Z ") != std::string::npos;
    };
    for (int tries = 0; tries < 60000 && !is_gone(); tries++) std::this_thread::sleep_for(1ms);
    EXPECT_TRUE(is_gone());
}

TEST(CopyFileWithProgress, LeavesTheOldFileOrTheWholeCopy) {
    TempFolder folder;
    const std::string from = folder.write("from", std::string(20 << 20, 'x')), to = folder.write("to", "old");
    Task task;
    task.cancel = true;
    EXPECT_EQ(CopyFileWithProgress(task, from, to), "Cancelled.");
    EXPECT_EQ(folder.read("to"), "old");
    task.cancel = false;
    EXPECT_EQ(CopyFileWithProgress(task, from, to), "");
    EXPECT_EQ(FileSize(to), 20 << 20);
    EXPECT_EQ(task.Progress(), 1.0f);
    // The copy is written to a .part file beside the target, which is why the next message names
    // that one. None may remain after a failure.
    EXPECT_EQ(CopyFileWithProgress(task, "/missing", to), "Cannot read /missing");
    EXPECT_EQ(CopyFileWithProgress(task, from, "/missing/to"), "Cannot write to /missing/to.part");
    // This file can be opened, but reading fails at its start because no memory is mapped at
    // address 0.
    EXPECT_EQ(CopyFileWithProgress(task, "/proc/self/mem", to), "Reading /proc/self/mem failed");
    EXPECT_FALSE(std::filesystem::exists(to + ".part"));
}

// The two stores on disk: which lines change, what survives a kill, and what happens without room or rights.
#include "settings/file_settings.h"

#include "support/sample_discs.h"
#include "support/temp_folder.h"
#include "work/hub.h"

#include <cerrno>
#include <csignal>
#include <dlfcn.h>
#include <fstream>
#include <random>

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace cvf;

// Checks the two settings stores, TextFileSettings and hub::TomlSettings, by the exact text they
// leave on disk. For the line tests, CheckChanges takes rows of Change, writes a row's `before`,
// applies the changes through a store, saves, and compares the file with `after`. The other tests
// put a store beside something that disturbs it: a second writer, a second process, a path or size
// limit that makes saving fail, or a SIGKILL. Flag, signal and size limit belong to the whole
// process, so code that changes them affects the tests that run after it.
struct Change {
    const char *what, *before;
    bool reset;
    std::vector<std::pair<const char*, const char*>> set;
    const char* after;
};

// Rows share one file, which is written anew for each of them. The reset comes before the sets, so
// a row with both shows how a value set afterwards finds its place among the reset lines.
template <typename Store> static void CheckChanges(const std::vector<Change>& changes) {
    TempFolder folder;
    for (const Change& each : changes) {
        const std::string path = folder.write("settings", each.before);
        Store store(path);
        if (each.reset) store.ResetAll();
        for (const auto& [key, value] : each.set) store.Set(key, value);
        EXPECT_TRUE(store.Save()) << each.what;
        EXPECT_EQ(folder.read("settings"), each.after) << each.what;
        Store again(path);
        for (const auto& [key, value] : each.set) EXPECT_EQ(again.Get(key, ""), value) << each.what;
    }
}

// Read by the pthread_create below. While it is true no thread can be started anywhere in the
// program, so it has to be false again before the next test.
static bool refuse_threads;

// In place of the C library's for the whole program.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*body)(void*),
                              void* argument) {
    // RTLD_NEXT looks past this definition to the C library's; a plain lookup by name could find
    // this function again and call itself without end.
    static const auto real = (decltype(&pthread_create))dlsym(RTLD_NEXT, "pthread_create");
    // pthread_create hands its error back as the result and doesn't set errno. EAGAIN is its
    // answer when resources for another thread are lacking.
    return refuse_threads ? EAGAIN : real(thread, attributes, body, argument);
}

TEST(FileSettings, AreSavedWhereTheSystemRefusesThreads) {
    const TempFolder folder;
    TextFileSettings store(folder.path / "settings");
    store.Set("volume", "5");
    refuse_threads = true;
    EXPECT_TRUE(store.Save());
    refuse_threads = false;
    EXPECT_NE(folder.read("settings").find("volume = 5"), std::string::npos);
}

// The rows fix these rules: new keys are sorted under a heading, with an empty line before it if
// the file has text; a line whose value stays the same keeps its spacing; a key that stands twice
// is changed twice; an emptied value moves its comment to a line above; a commented-out key is
// taken into use again. Reset comments lines out, so "a = 1" becomes a comment that the following
// Set turns into "a = 5". The byte order mark goes, and \r\n becomes \n.
TEST(FileSettings, LauncherFileKeepsItsLines) {
    CheckChanges<TextFileSettings>({
        {"new", "", false, {{"b", "2"}, {"a", "1"}}, "# Set from the launcher\na = 1\nb = 2\n"},
        {"appended", "x=1", false, {{"a", "1"}}, "x=1\n\n# Set from the launcher\na = 1\n"},
        {"Windows, mark",
         "\xEF\xBB\xBF"
         "a = 1\r\n\r\nmy key = 1\r\n",
         false,
         {{"a", "2"}},
         "a = 2\n\nmy key = 1\n"},
        {"same value", "  a=1 # mine\n", false, {{"a", "1"}}, "  a=1 # mine\n"},
        {"comment", "a=1   # mine\n", false, {{"a", "2"}}, "a = 2   # mine\n"},
        {"emptied", "a = 5  # loud\nb = 1\n", false, {{"a", ""}}, "# loud\na = \nb = 1\n"},
        {"commented out", "# a = off\nb = 1\n", false, {{"a", "on"}}, "a = on\nb = 1\n"},
        {"twice", "a = 1\na = 2\n", false, {{"a", "3"}}, "a = 3\na = 3\n"},
        {"reset", "a = 1\n b = 2 # two\n# c\n", true, {{"a", "5"}}, "a = 5\n# b = 2 # two\n# c\n"},
    });
}

TEST(FileSettings, GameFileKeepsItsLines) {
    // Has to come before the header is built, which takes the product name from Hub().
    hub::SetHub(hub::PindleDashmire(sample_discs));
    const std::string header = "# Set from the " + hub::Hub().product_name + " launcher\n";
    // true, 42 and 1.5 are written bare, the rest in quotes. TOML has no numbers like 007 or .5;
    // 1e5 would be one, yet it is quoted as well.
    const std::string fresh = "\n" + header +
                              "a = true\nb = 42\nc = \"quality\"\nd = \"a\\\"b\\\\\"\ne = 1.5\nf = \".5\"\n"
                              "g = \"007\"\nh = \"1e5\"\ni = \"\"\n";
    // A key is found by its name in whichever table it stands, so both lines with a become 2,
    // while b has no line and is added at the end. The # inside "x # y" belongs to the string; the
    // comment starts at "# mine".
    const std::string added = "[video]\na = 2\n# x\n[audio]\na = 2 # mine\n\n" + header + "b = 1\n";
    CheckChanges<hub::TomlSettings>({
        {"new",
         "",
         false,
         {{"a", "true"},
          {"b", "42"},
          {"c", "quality"},
          {"d", "a\"b\\"},
          {"e", "1.5"},
          {"f", ".5"},
          {"g", "007"},
          {"h", "1e5"},
          {"i", ""}},
         fresh.c_str()},
        {"tables",
         "[video]\n a=1\n# x\n[audio]\na = \"x # y\" # mine\n",
         false,
         {{"a", "2"}, {"b", "1"}},
         added.c_str()},
        {"reset", "a = 1\n# x\n[t]\nb = 2\n", true, {{"b", "3"}}, "# x\n[t]\nb = 3\n"},
    });
}

TEST(FileSettings, KeepWhatOthersWroteMeanwhile) {
    TempFolder folder;
    const std::string path = folder.write("settings", "a = 1\n");
    TextFileSettings store(path);
    folder.write("settings", "a = 2\nb = 3\n");
    store.Set("c", "4");
    // The store was read when a was 1. Save puts the change to c into the file as it is now, and
    // afterwards the store itself gives the other writer's 2 for a.
    EXPECT_TRUE(store.Save());
    EXPECT_EQ(store.Get("a", ""), "2");
    EXPECT_EQ(folder.read("settings"), "a = 2\nb = 3\n\n# Set from the launcher\nc = 4\n");
    folder.write("settings", "a = 5\n");
    store.Refresh();
    EXPECT_EQ(store.Get("a", ""), "5");
    store.Set("a", "6"); // waits to be saved
    // Refresh takes over what the file says except for a value still waiting to be saved: the file
    // has 5, the store keeps 6.
    store.Refresh();
    EXPECT_EQ(store.Get("a", ""), "6");
}

// Each launcher adds settings of its own, as fast as it can.
TEST(FileSettings, OfTwoLaunchersAtOnceAreAllSaved) {
    const TempFolder folder;
    const std::string path = (folder.path / "settings").string();
    pid_t launchers[2];
    for (int number = 0; number < 2; number++) {
        launchers[number] = fork();
        if (launchers[number] != 0) continue;
        TextFileSettings store(path);
        for (int i = 0; i < 300; i++) {
            // The names don't overlap, a0 to a299 and b0 to b299, so a missing one was overwritten
            // by the other process with an older state of the file.
            store.SetInt((number ? "b" : "a") + std::to_string(i), i);
            if (!store.Save()) _exit(1);
        }
        // _exit runs no destructors and doesn't return into the test runner, so the child neither
        // touches the parent's folder object nor goes on with further tests.
        _exit(0);
    }
    for (const pid_t launcher : launchers) {
        int status = 0;
        EXPECT_EQ(waitpid(launcher, &status, 0), launcher);
        EXPECT_EQ(status, 0);
    }
    TextFileSettings store(path);
    // The fallback -1 is not among the saved values 0 to 299, so a missing key counts as lost just
    // like a wrong one.
    int lost = 0;
    for (const char* name : {"a", "b"})
        for (int i = 0; i < 300; i++) lost += store.GetInt(name + std::to_string(i), -1) != i;
    EXPECT_EQ(lost, 0);
}

// A folder in the file's place is as unreadable for root as for anybody else.
template <typename Store> static void CheckFailures() {
    TempFolder folder;
    std::filesystem::create_directories(folder.path / "unreadable/inside");
    Store unreadable((folder.path / "unreadable").string());
    unreadable.Set("a", "1");
    EXPECT_FALSE(unreadable.Save());
    EXPECT_TRUE(std::filesystem::exists(folder.path / "unreadable/inside"));

    // A path below an ordinary file: no folder can be made there, so Save has to report the
    // failure.
    folder.write("file", "");
    Store nowhere((folder.path / "file/settings").string());
    nowhere.Set("a", "1");
    EXPECT_FALSE(nowhere.Save());

    const std::string before = "a = 1\n# " + std::string(5000, 'x') + "\n";
    Store full(folder.write("full", before).string());
    full.Set("a", "2");
    // Writing past the size limit raises SIGXFSZ, which ends the process by default. Ignored, it
    // leaves the write to fail with an error that Save can report.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit, small;
    getrlimit(RLIMIT_FSIZE, &limit);
    // The file has 5009 bytes and doesn't fit into 4096. The hard limit stays as it was, because
    // an ordinary user couldn't raise it again.
    small = {4096, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const bool saved = full.Save();
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_FALSE(saved);
    EXPECT_EQ(folder.read("full"), before);
    // The change outlives the failed Save and still waits, so the next Save writes it without
    // another Set.
    EXPECT_EQ(full.Get("a", ""), "2");
    EXPECT_TRUE(full.Save()); // there is room again
    EXPECT_EQ(folder.read("full").substr(0, 6), "a = 2\n");
}

TEST(FileSettings, FailuresLeaveTheOldFile) {
    CheckFailures<TextFileSettings>();
    CheckFailures<hub::TomlSettings>();
}

// A child saves without a pause until it is killed: a file is always whole, with all values of one save.
TEST(FileSettings, SurviveTwoHundredKills) {
    TempFolder folder;
    std::string text;
    for (int i = 0; i < 400; i++) text += "key" + std::to_string(i) + " = 0\n";
    const std::string path = folder.write("settings", text);
    // A fixed seed gives the same row of delays in every run.
    std::mt19937 random(1);
    int changed = 0;
    std::string last;
    for (int kill_number = 0; kill_number < 200; kill_number++) {
        int saved[2];
        ASSERT_EQ(pipe(saved), 0);
        const pid_t child = fork();
        if (child == 0) {
            TextFileSettings store(path);
            // Goes on from the value the previous child left, so a completed save always brings a
            // number that wasn't there before.
            for (int value = store.GetInt("key0", 0) + 1;; value++) {
                for (int i = 0; i < 400; i++) store.SetInt("key" + std::to_string(i), value);
                if (!store.Save() || write(saved[1], "", 1) != 1) _exit(1);
            }
        }
        char first;
        // The child sends one byte after each completed Save. Waiting for the first makes sure
        // that every round changes the file before the kill, which the count at the end relies on.
        EXPECT_EQ(read(saved[0], &first, 1), 1);
        // 0 to 2999 microseconds, so that the kills fall at different points of a save.
        usleep(random() % 3000);
        kill(child, SIGKILL);
        close(saved[0]);
        close(saved[1]);
        int status;
        waitpid(child, &status, 0);
        // Fails if the child left by _exit(1), that is, after a failed Save or write, before the
        // signal reached it.
        ASSERT_TRUE(WIFSIGNALED(status));
        TextFileSettings store(path);
        const std::string value = store.Get("key0", "none");
        for (int i = 0; i < 400; i++) ASSERT_EQ(store.Get("key" + std::to_string(i), "none"), value) << i;
        changed += value != last;
        last = value;
    }
    EXPECT_EQ(changed, 200); // each of them did save
}

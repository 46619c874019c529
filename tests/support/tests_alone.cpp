// Starts the tests of a program. They change the state of the whole process, so when several are wanted, each
// gets a process of its own, as ctest gives it.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

static std::vector<std::string> chosen_tests() {
    GTEST_FLAG_SET(list_tests, true);
    testing::internal::CaptureStdout();
    const int failure = RUN_ALL_TESTS();
    std::istringstream lines(testing::internal::GetCapturedStdout());
    if (failure) exit(failure);
    GTEST_FLAG_SET(list_tests, false);
    std::vector<std::string> names;
    std::string suite, word, rest;
    while (lines >> word && std::getline(lines, rest)) // behind the name may stand its parameter
        if (word.ends_with('.'))
            suite = word;
        else
            names.push_back(suite + word);
    return names;
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    const bool one = GTEST_FLAG_GET(filter).find_first_of("*?:-") == std::string::npos;
    if (one || GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();

    const std::vector<std::string> names = chosen_tests();
    if (names.empty()) return puts("No test has such a name."), 1;
    std::string failed;
    for (const std::string& name : names) {
        fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            GTEST_FLAG_SET(filter, name);
            return RUN_ALL_TESTS();
        }
        int status = -1;
        if (child < 0 || waitpid(child, &status, 0) != child || status) failed += "  " + name + "\n";
    }
    printf("%s%s", failed.empty() ? "All passed.\n" : "Failed:\n", failed.c_str());
    return !failed.empty();
}

// The child process that tries the sound may hang in a driver, where nothing ends it. Here the system says so
// of one.
#include "base/host_clock.h"
#include "frontend/sound/sound_search.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <csignal>

#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

static bool driver_hangs, game_waited;
static u32 now, children;

extern "C" {
decltype(waitpid) __real_waitpid, __wrap_waitpid;
decltype(posix_spawn) __real_posix_spawn, __wrap_posix_spawn;

pid_t __wrap_waitpid(pid_t child, int* status, int options) {
    if (!driver_hangs) return __real_waitpid(child, status, options);
    game_waited |= !(options & WNOHANG);
    return 0;
}

int __wrap_posix_spawn(pid_t* child, const char* path, const posix_spawn_file_actions_t* actions,
                       const posix_spawnattr_t* attributes, char* const words[], char* const environment[]) {
    if (!driver_hangs) return __real_posix_spawn(child, path, actions, attributes, words, environment);
    children++;
    *child = fork();
    if (*child == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        for (;;) pause();
    }
    return *child < 0 ? errno : 0;
}
}

// In a process of its own, as whoever has children once keeps having them.
static void search_for_two_minutes() {
    driver_hangs = true;
    host_ticks = [] { return now; };
    char name[] = "game", *words[] = {name, nullptr};
    try_sound_for_parent(1, words);
    begin_sound_search("");
    bool found = false;
    for (; now < 120000; now += 16) found |= sound_search_succeeded();
    end_sound_search();
    _exit(found || game_waited || children != 1);
}

TEST(SoundSearch, DoesNotHoldTheGameWhileADriverHangs) {
    EXPECT_EXIT(search_for_two_minutes(), testing::ExitedWithCode(0), "");
}

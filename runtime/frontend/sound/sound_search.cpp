#include "frontend/sound/sound_search.h"

#include "base/host_clock.h"

#include <SDL3/SDL_audio.h>
#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <string>

#include <fcntl.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

constexpr u32 PAUSE_MS = 2000;                   // between two tries
static const char* const OPTION = "--try-sound"; // followed by the driver

static bool has_children; // other programs, as tests are, don't know the option

void try_sound_for_parent(int argc, char** argv) {
    has_children = true;
    if (argc != 3 || strcmp(argv[1], OPTION) != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (*argv[2]) SDL_SetHint(SDL_HINT_AUDIO_DRIVER, argv[2]);
    const SDL_AudioSpec spec = {SDL_AUDIO_S16LE, 2, 44100};
    _exit(!SDL_InitSubSystem(SDL_INIT_AUDIO) ||
          !SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, nullptr, nullptr));
}

static bool searching;
static std::string wanted_driver;
static pid_t child;
static u32 patience_ms = 5000; // a server that was just starting when it was asked may never answer
static u32 last_moment;        // of the child
static u32 next_try;           // not before

static void start_child() {
    if ((i32)(host_ticks() - next_try) < 0) return;
    const char* const words[] = {"sound", OPTION, wanted_driver.c_str(), nullptr};
    posix_spawn_file_actions_t silent;
    posix_spawn_file_actions_init(&silent);
    for (const int output : {STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&silent, output, "/dev/null", O_WRONLY, 0);
    if (posix_spawn(&child, "/proc/self/exe", &silent, nullptr, (char**)words, environ) != 0) child = 0;
    posix_spawn_file_actions_destroy(&silent);
    next_try = host_ticks() + PAUSE_MS;
    last_moment = host_ticks() + patience_ms;
}

void begin_sound_search(const char* driver) {
    signal(SIGCHLD, SIG_DFL); // else nobody could tell how a child ended
    wanted_driver = driver;
    searching = true;
    if (has_children) start_child();
}

// One that takes too long is given up. While a sound card's driver doesn't answer, even then it doesn't end,
// and the game must go on.
static bool child_has_ended(int& status) {
    if (waitpid(child, &status, WNOHANG) != 0) return true;
    if ((i32)(host_ticks() - last_moment) < 0) return false;
    kill(child, SIGKILL);
    patience_ms = std::min(2 * patience_ms, 60000u);
    last_moment = host_ticks() + patience_ms;
    return false;
}

bool sound_search_succeeded() {
    if (!searching || !has_children) return searching;
    if (!child) start_child();
    int status = -1;
    if (!child || !child_has_ended(status)) return false;
    child = 0;
    searching = status != 0;
    return !searching;
}

void end_sound_search() {
    searching = false;
    if (!child) return;
    kill(child, SIGKILL);
    waitpid(child, nullptr, WNOHANG); // else the system takes it when this program has ended
    child = 0;
}

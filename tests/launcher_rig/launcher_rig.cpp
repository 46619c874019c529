// The sister of tests/host_rig for the launcher, whose SDL is the older one. It reads the same script, also
// lines that are added while the launcher runs: those with an old time happen at once.
//   LAUNCHER_RIG_SCRIPT=FILE  0 pads 1 | 500 button 0 6 1 | 500 axis 0 0 32767 | 700 drop FILE | 900 quit
//                             FILE.taken tells how many of its lines the launcher has answered: three frames
//                             were built since, or it has left the screen to a game, or it has ended
//   LAUNCHER_RIG_FILES=FILE   gets a line for each file that the launcher opens
//   LAUNCHER_RIG_FOR_GAMES=LIB  what the programs that the launcher starts get preloaded in its place
#include <SDL.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

static const int frames_for_an_answer = 3;

static FILE* script;
static std::vector<SDL_Joystick*> pads;
static int lines_taken, lines_told; // of the script
static int frames, frame_of_the_last_line;
static bool is_minimised;

// Another program's SDL may be of the newer kind.
[[gnu::constructor]] static void keep_out_of_other_programs() {
    const char* for_games = getenv("LAUNCHER_RIG_FOR_GAMES");
    if (for_games)
        setenv("LD_PRELOAD", for_games, 1);
    else
        unsetenv("LD_PRELOAD");
}

static void attach_pads(int count) {
    for (int i = 0; i < count; i++) {
        SDL_VirtualJoystickDesc pad = {};
        pad.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
        pad.type = SDL_JOYSTICK_TYPE_GAMECONTROLLER;
        pad.naxes = SDL_CONTROLLER_AXIS_MAX;
        pad.nbuttons = SDL_CONTROLLER_BUTTON_MAX;
        pad.product_id = (Uint16)(i + 1);
        pad.name = "Test gamepad";
        pads.push_back(SDL_JoystickOpen(SDL_JoystickAttachVirtualEx(&pad)));
    }
}

static void drop_file(const char* line) {
    SDL_Event drop = {};
    drop.type = SDL_DROPFILE;
    drop.drop.file = SDL_strdup(strstr(line, "drop ") + 5);
    drop.drop.file[strcspn(drop.drop.file, "\n")] = 0;
    SDL_PushEvent(&drop);
}

static void run_step(const char* line, const char* what, const int* value) {
    if (!strcmp(what, "drop")) drop_file(line);
    if (!strcmp(what, "pads")) attach_pads(value[0]);
    if (!strcmp(what, "button"))
        SDL_JoystickSetVirtualButton(pads[(size_t)value[0]], value[1], value[2] != 0);
    if (!strcmp(what, "axis")) SDL_JoystickSetVirtualAxis(pads[(size_t)value[0]], value[1], (Sint16)value[2]);
    if (!strcmp(what, "quit")) {
        SDL_Event quit = {};
        quit.type = SDL_QUIT;
        SDL_PushEvent(&quit);
    }
}

static void run_due_steps() {
    const char* path = getenv("LAUNCHER_RIG_SCRIPT");
    if (!script && path) script = fopen(path, "r");
    if (!script) return;
    char line[1000], what[8];
    for (;;) {
        const long start = ftell(script);
        clearerr(script);
        if (!fgets(line, sizeof(line), script)) return;
        unsigned long long time;
        int values[3] = {};
        const bool whole = strchr(line, '\n');
        const int read = sscanf(line, "%llu %7s %d %d %d", &time, what, values, values + 1, values + 2);
        if (!whole || (read >= 2 && time > SDL_GetTicks64())) { // its time will come
            fseek(script, start, SEEK_SET);
            return;
        }
        if (read >= 2) run_step(line, what, values);
        SDL_JoystickUpdate(); // so that short presses are events too
        lines_taken++;
        frame_of_the_last_line = frames;
    }
}

static void tell_lines_taken() {
    char path[1000];
    snprintf(path, sizeof(path), "%s.taken", getenv("LAUNCHER_RIG_SCRIPT"));
    const int file = (int)syscall(SYS_openat, AT_FDCWD, path, O_WRONLY | O_CREAT, 0600);
    if (file < 0) return;
    lines_told = lines_taken;
    dprintf(file, "%8d\n", lines_told);
    close(file);
}

static void answer() {
    if (lines_told != lines_taken &&
        (is_minimised || frames - frame_of_the_last_line >= frames_for_an_answer))
        tell_lines_taken();
}

[[gnu::destructor]] static void answer_at_the_end() {
    if (lines_told != lines_taken) tell_lines_taken();
}

static void note_file(const char* path) {
    static const char* const notes = getenv("LAUNCHER_RIG_FILES");
    static const int file =
        notes ? (int)syscall(SYS_openat, AT_FDCWD, notes, O_WRONLY | O_CREAT | O_APPEND, 0600) : -1;
    if (file >= 0) dprintf(file, "%s\n", path);
}

template <typename Function> static Function* real(const char* name) {
    return (Function*)dlsym(RTLD_NEXT, name);
}

extern "C" {

int SDL_PollEvent(SDL_Event* event) {
    if (SDL_WasInit(SDL_INIT_GAMECONTROLLER)) run_due_steps();
    answer();
    return real<int(SDL_Event*)>("SDL_PollEvent")(event);
}

// Each frame's building asks for the time once.
Uint64 SDL_GetPerformanceCounter() {
    frames++;
    is_minimised = false;
    return real<Uint64()>("SDL_GetPerformanceCounter")();
}

void SDL_MinimizeWindow(SDL_Window* window) {
    is_minimised = true;
    real<void(SDL_Window*)>("SDL_MinimizeWindow")(window);
}

FILE* fopen64(const char* path, const char* mode) {
    note_file(path);
    return real<FILE*(const char*, const char*)>("fopen64")(path, mode);
}

FILE* fopen(const char* path, const char* mode) { return fopen64(path, mode); }
}

// Stands between a program and SDL where a test machine lacks what a player has:
//   HOST_RIG_REFRESH=60     every display refreshes that often, and the driver takes any swap interval
//   HOST_RIG_SWAPS=1        OpenGL's swaps wait for the next such refresh, in which time the script goes on;
//                           the notes get each picture's checksum, and "hands" for the script's steps
//   HOST_RIG_MESSAGES=FILE  message boxes are answered at once; their title and text are added to the file,
//                           or they stay open where it is "stay"
//   HOST_RIG_DISPLAYS=2     there is a second display, of number 1000
//   HOST_RIG_NOTES=FILE     gets a line for what is asked of display, window and gamepads
//   HOST_RIG_DEAD_DISK=FILE when the file is there, the disk of the memory cards doesn't answer any more
//   HOST_RIG_SCRIPT=FILE    gamepads and events by the clock, a line each, times in milliseconds since
//   SDL_Init; a running test may append more:
//                             0 pads 2            attach two more gamepads
//                             400 unplug 1        and take the second one away
//                             500 button 0 6 1    press button 6 of gamepad 0; 0 lets it go
//                             500 axis 1 0 32767  move axis 0 of gamepad 1
//                             900 quit            close the window
#include <SDL3/SDL.h>

#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <unistd.h>
#include <vector>

template <typename Function> static Function* real(const char* name) {
    return (Function*)dlsym(RTLD_NEXT, name);
}

[[gnu::format(printf, 1, 2)]] static void note(const char* format, ...) {
    static FILE* file = getenv("HOST_RIG_NOTES") ? fopen(getenv("HOST_RIG_NOTES"), "a") : nullptr;
    if (!file) return;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(file, format, arguments);
    va_end(arguments);
    fflush(file);
}

struct Step {
    Uint64 time;
    char what[8];
    int values[3];
};
static std::vector<Step> script;
static size_t next_step;
static std::vector<SDL_Joystick*> pads;

static void read_script() {
    static FILE* file = getenv("HOST_RIG_SCRIPT") ? fopen(getenv("HOST_RIG_SCRIPT"), "r") : nullptr;
    if (!file) return;
    clearerr(file);
    char line[100];
    for (long start = ftell(file); fgets(line, sizeof line, file); start = ftell(file)) {
        if (!strchr(line, '\n')) { // its rest is still being written
            fseek(file, start, SEEK_SET);
            return;
        }
        Step step = {};
        unsigned long long time;
        if (sscanf(line, "%llu %7s %d %d %d", &time, step.what, step.values, step.values + 1,
                   step.values + 2) < 2)
            continue;
        step.time = time;
        script.push_back(step);
    }
}

static void attach_pads(int count) {
    for (; count > 0; count--) {
        SDL_VirtualJoystickDesc pad;
        SDL_INIT_INTERFACE(&pad);
        pad.type = SDL_JOYSTICK_TYPE_GAMEPAD;
        pad.naxes = SDL_GAMEPAD_AXIS_COUNT;
        pad.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
        pad.vendor_id = 1; // without one all models look alike
        pad.product_id = (Uint16)(pads.size() + 1);
        pad.name = "Test gamepad";
        pad.Rumble = [](void*, Uint16 low, Uint16 high) {
            note("rumble %u %u\n", low, high);
            return true;
        };
        pads.push_back(SDL_OpenJoystick(SDL_AttachVirtualJoystick(&pad)));
    }
}

static void run_step(const Step& step) {
    const int* value = step.values;
    if (!strcmp(step.what, "pads")) attach_pads(value[0]);
    if (!strcmp(step.what, "unplug")) {
        const SDL_JoystickID id = SDL_GetJoystickID(pads[(size_t)value[0]]);
        SDL_CloseJoystick(pads[(size_t)value[0]]);
        SDL_DetachVirtualJoystick(id);
    }
    if (!strcmp(step.what, "button"))
        SDL_SetJoystickVirtualButton(pads[(size_t)value[0]], value[1], value[2] != 0);
    if (!strcmp(step.what, "axis"))
        SDL_SetJoystickVirtualAxis(pads[(size_t)value[0]], value[1], (Sint16)value[2]);
    if (!strcmp(step.what, "quit")) {
        SDL_Event quit = {};
        quit.type = SDL_EVENT_QUIT;
        SDL_PushEvent(&quit);
    }
}

static void run_due_steps() {
    read_script();
    while (next_step < script.size() && script[next_step].time <= SDL_GetTicks())
        run_step(script[next_step++]);
}

static bool swaps_wait() { return getenv("HOST_RIG_SWAPS"); }

template <typename Function> static Function* find_gl(const char* name) {
    return (Function*)SDL_GL_GetProcAddress(name);
}

static Uint32 checksum_of_picture(SDL_Window* window) {
    constexpr unsigned READ_FRAMEBUFFER = 0x8CA8, READ_FRAMEBUFFER_BINDING = 0x8CAA, RGBA = 0x1908,
                       BYTES = 0x1401;
    int width, height, bound;
    SDL_GetWindowSizeInPixels(window, &width, &height);
    std::vector<Uint8> pixels((size_t)width * (size_t)height * 4);
    const auto bind = find_gl<void(unsigned, unsigned)>("glBindFramebuffer");
    find_gl<void(unsigned, int*)>("glGetIntegerv")(READ_FRAMEBUFFER_BINDING, &bound);
    bind(READ_FRAMEBUFFER, 0);
    find_gl<void(int, int, int, int, unsigned, unsigned, void*)>("glReadPixels")(0, 0, width, height, RGBA,
                                                                                 BYTES, pixels.data());
    bind(READ_FRAMEBUFFER, (unsigned)bound);
    return SDL_crc32(0, pixels.data(), pixels.size());
}

static void wait_for_refresh() {
    const Uint64 refresh = (Uint64)(SDL_NS_PER_SECOND / atof(getenv("HOST_RIG_REFRESH")));
    SDL_DelayPrecise(refresh - SDL_GetTicksNS() % refresh);
}

extern "C" {

// Only memory cards are written in this way. A thread that waits for the kernel takes no signal.
ssize_t pwrite(int file, const void* bytes, size_t size, off_t place) {
    const char* dead = getenv("HOST_RIG_DEAD_DISK");
    if (dead && access(dead, F_OK) == 0) {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        note("waits for the disk\n");
        for (;;) pause();
    }
    return real<ssize_t(int, const void*, size_t, off_t)>("pwrite")(file, bytes, size, place);
}

bool SDL_Init(SDL_InitFlags flags) {
    const bool started = real<bool(SDL_InitFlags)>("SDL_Init")(flags);
    run_due_steps();
    return started;
}

bool SDL_PollEvent(SDL_Event* event) {
    if (!swaps_wait()) run_due_steps();
    return real<bool(SDL_Event*)>("SDL_PollEvent")(event);
}

const SDL_DisplayMode* SDL_GetCurrentDisplayMode(SDL_DisplayID display) {
    static SDL_DisplayMode mode;
    const SDL_DisplayMode* found =
        real<const SDL_DisplayMode*(SDL_DisplayID)>("SDL_GetCurrentDisplayMode")(display);
    const char* refresh = getenv("HOST_RIG_REFRESH");
    if (!found || !refresh) return found;
    mode = *found;
    mode.refresh_rate = (float)atof(refresh);
    return &mode;
}

SDL_DisplayID* SDL_GetDisplays(int* count) {
    SDL_DisplayID* found = real<SDL_DisplayID*(int*)>("SDL_GetDisplays")(count);
    if (!found || !getenv("HOST_RIG_DISPLAYS")) return found;
    SDL_DisplayID* more = (SDL_DisplayID*)SDL_realloc(found, (size_t)(*count + 2) * sizeof *found);
    more[(*count)++] = 1000;
    more[*count] = 0;
    return more;
}

SDL_Window* SDL_CreateWindowWithProperties(SDL_PropertiesID wanted) {
    const Sint64 x = SDL_GetNumberProperty(wanted, SDL_PROP_WINDOW_CREATE_X_NUMBER, 0);
    note("display %u\n", (unsigned)(x & 0xFFFF));
    return real<SDL_Window*(SDL_PropertiesID)>("SDL_CreateWindowWithProperties")(wanted);
}

bool SDL_SetWindowFullscreenMode(SDL_Window* window, const SDL_DisplayMode* mode) {
    note("full screen %s\n", mode ? "of its own" : "of the desktop");
    return real<bool(SDL_Window*, const SDL_DisplayMode*)>("SDL_SetWindowFullscreenMode")(window, mode);
}

bool SDL_GL_SetSwapInterval(int interval) {
    note("swap interval %d\n", interval);
    return real<bool(int)>("SDL_GL_SetSwapInterval")(interval) || getenv("HOST_RIG_REFRESH");
}

bool SDL_GL_SwapWindow(SDL_Window* window) {
    if (swaps_wait()) note("picture %08x\n", checksum_of_picture(window));
    const bool swapped = real<bool(SDL_Window*)>("SDL_GL_SwapWindow")(window);
    if (!swaps_wait()) return swapped;
    wait_for_refresh();
    const size_t before = next_step;
    run_due_steps();
    if (next_step > before) note("hands\n");
    return swapped;
}

bool SDL_ShowSimpleMessageBox(SDL_MessageBoxFlags, const char* title, const char* message, SDL_Window*) {
    const char* path = getenv("HOST_RIG_MESSAGES");
    if (path && !strcmp(path, "stay")) pause();
    FILE* file = path ? fopen(path, "a") : nullptr;
    if (!file) return true;
    fprintf(file, "%s: %s\n", title, message);
    fclose(file);
    return true;
}
}

// Plays by the file that GAME_SCRIPT names instead of a player's hands, and chooses like a mod. Lines:
//   mod aspect 16 9          also: loading MULTIPLIER FRAMES, bezel PATH
//   300 shot picture.png     a screenshot; frames count from the program's start
//   400 forward 1            the lock of fast forward
//   800 seen FILE            the displayed picture at the console's resolution, as wide as it was drawn
//   500 save 3               a state into that slot; also: load 3
//   600 rewind 5             back by so many snapshots
//   140 hands                from then on the player's own gamepads count
//   900 quit
// Any other line is one of the pads' script.
#include "base/host_services.h"
#include "base/png.h"
#include "base/screenshots.h"
#include "config/host_choices.h"
#include "frontend/frames/fast_forward.h"
#include "frontend/frames/frame_pump.h"
#include "gpu/display.h"
#include "gpu/display_aspect.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "gpu/widescreen.h"
#include "guest_run/pad_script.h"
#include "states/rewind.h"
#include "states/save_states.h"

#include <cstdlib>
#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

struct Step {
    u64 frame; // 0 = a mod's choice
    std::string what, word;
    u32 a = 0, b = 0;
};

static std::vector<Step> read_script() {
    std::vector<Step> steps;
    const std::string path = getenv("GAME_SCRIPT"), pads_path = path + ".pads";
    std::ofstream pads(pads_path);
    std::ifstream script(path);
    for (std::string line; std::getline(script, line);) {
        std::istringstream words(line);
        Step step = {};
        std::string first;
        words >> first >> step.what >> step.word;
        step.frame = strtoull(first.c_str(), nullptr, 10);
        step.a = (u32)atoi(step.word.c_str());
        words >> step.b;
        static const std::set<std::string> own = {"shot", "forward", "seen",  "save",
                                                  "load", "rewind",  "hands", "quit"};
        if (first == "mod" || own.count(step.what))
            steps.push_back(step);
        else
            pads << line << "\n";
    }
    pads.close();
    pad_script_load(pads_path.c_str());
    return steps;
}
static const std::vector<Step> steps = read_script();

// And says how many polygons and rectangles the game has shown so far.
static void write_seen(const std::string& path) {
    DisplayGeometry display;
    get_display_geometry(&display);
    std::vector<u32> pixels(1024 * 512);
    u32 width = (u32)display.width, height = 0, first_row = (u32)display.y;
    if (!widescreen_active() || !backend_call<&RendererBackend::read_wide_surface_rgba>(
                                    pixels.data(), (int)pixels.size(), &width, &height, display.x)) {
        active_backend->read_rgba(pixels.data(), display.width * 4, display.x, display.y, display.width,
                                  display.height);
        first_row = 0;
    }
    write_png(path, &pixels[first_row * width], width, (u32)display.height);
    printf("frame %llu: %llu pieces shown\n", (unsigned long long)frame_number,
           (unsigned long long)gpu_visible_primitives);
}

static void go_back(i32 snapshots) {
    rewind_toggle_view();
    rewind_seek(-snapshots);
    rewind_view_input(false, false, false, false, 0);
    rewind_view_input(false, false, true, false, 0);
}

void start_real_mods() asm("__real__Z18mod_start_featuresv");
void choose_like_a_mod() asm("__wrap__Z18mod_start_featuresv");
void choose_like_a_mod() {
    start_real_mods();
    for (const Step& step : steps) {
        if (step.frame) continue;
        if (step.what == "aspect") host_select_display_aspect(step.a, step.b);
        if (step.what == "loading") host_select_load_acceleration(step.a, step.b);
        if (step.what == "bezel") host_select_bezel_artwork(step.word.c_str());
    }
}

void play_by_script() asm("__wrap__Z17pad_capture_framev");
void pad_capture_frame_of_the_game() asm("__real__Z17pad_capture_framev");
void play_by_script() {
    static u64 done;
    static bool hands;
    if (hands) pad_capture_frame_of_the_game();
    if (done == frame_number) return;
    done = frame_number;
    if (!hands) pad_script_frame(frame_number);
    for (const Step& step : steps) {
        if (step.frame != frame_number) continue;
        if (step.what == "shot") screenshot_request(step.word.c_str());
        if (step.what == "forward") fast_forward_on = step.word == "1", show_fast_forward();
        if (step.what == "seen") write_seen(step.word);
        if (step.what == "save") savestate_request_save((i32)step.a);
        if (step.what == "load") savestate_request_load((i32)step.a);
        if (step.what == "rewind") go_back((i32)step.a);
        if (step.what == "hands") hands = true;
        if (step.what == "quit") end_program("end of the script");
    }
}

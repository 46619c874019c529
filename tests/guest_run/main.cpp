// Runs a disc image or a PS-X EXE on our BIOS without window and sound, or any ROM image from reset. What
// the guest prints goes to standard output; pictures and reports to the output folder; why the run ended
// to standard error.
#include "exe_start.h"
#include "frame_times.h"
#include "overlays.h"
#include "pad_script.h"
#include "pictures.h"
#include "sound.h"
#include "text_ring.h"

#include "base/fatal_halt.h"
#include "base/host_services.h"
#include "base/png.h"
#include "bios/bios_images.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "board/trace_rings.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/root_counters.h"
#include "config/runtime_config.h"
#include "drive/cdrom.h"
#include "geometry/precision_geometry.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "mods/translations/translations.h"
#include "movie/mdec.h"
#include "ports/controller_port.h"
#include "ports/memory_cards.h"
#include "ports/pads.h"
#include "processor/dispatch.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/code_guards.h"
#include "processor/scheduler.h"
#include "reports/fatal_stop.h"
#include "sound/spu.h"
#include "states/boot_state.h"
#include "states/rewind.h"
#include "states/save_states.h"
#include "states/self_check.h"
#include "support/files.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <getopt.h>
#include <map>
#include <string>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

const char* const USAGE =
    "guest_run [options] PROGRAM\n"
    "  PROGRAM          disc image (.cue, .iso, .chd), PS-X EXE (.exe), or a ROM image (.rom) to start from reset\n"
    "  --bios FILE      BIOS image in place of our own\n"
    "  --interpret      don't use the BIOS's compiled code\n"
    "  --pads FILE      scripted input (pad_script.h)\n"
    "  --cards FOLDER   memory cards, card1.mcd and card2.mcd\n"
    "  --disc-speed N   1 as the console's, 2 and 4 times as fast, 0 as fast as it goes\n"
    "  --swap N:FILE    open the lid in frame N and put another disc image in\n"
    "  --frames N       end after N frames (600)\n"
    "  --until TEXT     end well when the guest has printed a line with TEXT, badly when the frames run out before\n"
    "  --paced          no faster than the console; writes how long each frame took (frame_times.h)\n"
    "  --scale N        draw N times as finely\n"
    "  --expect FILE    end badly unless the guest's whole text equals the file\n"
    "  --picture N:FILE writes what the screen shows in frame N; any number of times\n"
    "  --states FOLDER  keep save states there, as slots 0 to 11\n"
    "  --save N:SLOT    save one after frame N; any number of times\n"
    "  --load SLOT      go on from one\n"
    "  --boot-state FILE  writes one when the game starts\n"
    "  --rewind N:S     keep snapshots, go back by S of them in frame N and leave the strip as rewind_strip.png\n"
    "  --overlays FOLDER  capture what the game loads, and run what stands compiled in the folder's cache\n"
    "  --game FILE      the game's description, for that\n"
    "  --translate FOLDER  show its texts in English, as the translations in the folder say\n"
    "  --out FOLDER     where pictures, sound and reports go (.)\n";

// These values hold when an option isn't given. on_frame counts up before it compares, so frame 0
// means never for the swap and the rewind. Slot 0 is a real slot, which is why no load is -1.
struct {
    std::string program, bios = DEFAULT_BIOS, until, expect, cards, out = ".", overlays, game, states;
    bool interpret = false, paced = false;
    u64 frames = 600;
    i32 disc_speed = 1, scale = 1;
    u64 swap_frame = 0;
    std::string next_disc;
    std::multimap<u64, std::string> pictures; // by frame
    std::multimap<u64, i32> saves;            // slots by frame
    i32 load = -1;
    u64 rewind_frame = 0;
    i32 rewind_steps = 0;
} options;

CpuContext machine;
std::string printed;
// Set by end_run before it calls exit, so that explain_exit doesn't report the same end again.
bool ended;
std::chrono::steady_clock::time_point started;

// The mask drops the segment bits, so an address such as 0x80010000 works as well as a physical
// one.
u32 guest_word(u32 physical) {
    u32 word;
    memcpy(&word, guest_ram + (physical & guest_ram_mask), 4);
    return word;
}

// New characters of the ring that the BIOS keeps what it prints in.
void copy_text() {
    // A running count of characters like the guest's own, not a position in the ring. It is
    // reduced to a position only when a character is fetched.
    static u32 seen;
    const u32 address = guest_word(TEXT_RING_RECORD), size = guest_word(TEXT_RING_RECORD + 4);
    const u32 written = guest_word(TEXT_RING_RECORD + 8);
    // The record can hold anything until the guest has set it up. A size that is a power of two
    // also keeps seen % size continuous when the 32-bit count wraps to 0.
    if (!size || size > guest_ram_size || size & (size - 1)) return;
    // The signed difference stays right across that wrap. After a step back, text up to the
    // restored count isn't printed again.
    if ((i32)(written - seen) < 0) seen = written; // the guest has gone back in time
    // More than a ring behind, the oldest characters are overwritten already: with size 1024, seen
    // 100 and written 2000, copying goes on at 976.
    if (written - seen > size) seen = written - size;
    for (; seen != written; seen++) {
        const char character = (char)guest_ram[(address + seen % size) & guest_ram_mask];
        // Dropped from printed too, so the file for --expect has to hold bare line feeds.
        if (character == '\r') continue;
        printed += character;
        putchar(character);
    }
    fflush(stdout);
}

int check_text() {
    if (options.expect.empty()) return 0;
    const std::string expected = read_file(options.expect);
    if (printed == expected) return 0;
    // The comparison stops at the end of the shorter text, so a missing tail is reported at the
    // line where the shorter one ends.
    const auto at = std::mismatch(printed.begin(), printed.end(), expected.begin(), expected.end()).first;
    fprintf(stderr, "guest_run: the text differs from %s in line %ld\n", options.expect.c_str(),
            1 + (long)std::count(printed.begin(), at, '\n'));
    return 1;
}

// The ordinary end of a run. It fetches the last text before anything is compared, and writes the
// reports into the current folder, which main has set to the output folder.
[[noreturn]] void end_run(const char* reason, int status) {
    ended = true;
    copy_text();
    memcard_flush_all(10000);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - started;
    overlays_finish();
    fprintf(
        stderr,
        "guest_run: ended: %s; %llu frames in %.2f s on %s, %llu instructions interpreted (%llu of loaded code), ra 0x%08X\n",
        reason, (unsigned long long)frame_number, seconds.count(), psx_bios_image.info.name,
        (unsigned long long)interp_instruction_count,
        (unsigned long long)dispatch_instructions_from(overlay_region_floor), machine.gpr[31]);
    write_pictures(".");
    write_sound(".");
    if (options.paced) write_frame_times(".");
    // A bad status stands as it is; the text is compared only when the run would otherwise end
    // well.
    exit(status ? status : check_text());
}

// The runtime ends the process itself when it can't go on.
void explain_exit() {
    // As an atexit handler this also runs for the exit in end_run, where everything has been
    // written already.
    if (ended) return;
    copy_text();
    fprintf(stderr, "guest_run: stopped after %llu frames: %s\n", (unsigned long long)frame_number,
            fatal_reason ? fatal_reason : "exit without a reason");
    write_pictures(".");
    write_sound(".");
}

void swap_disc() {
    // Both images are handed over, the running one first, and then the second is asked for.
    const char* const discs[] = {options.program.c_str(), options.next_disc.c_str()};
    cdrom_set_disc_list(discs, 2, 1);
    cdrom_swap_disc(2);
}

// The guest may be in the middle of a line when a frame ends.
bool whole_line_printed(const std::string& text) {
    // An empty text is never found, so a run without --until goes on to its frame limit.
    const size_t at = text.empty() ? std::string::npos : printed.find(text);
    // The search begins at the last character of the text, so a text that itself ends in a line
    // feed counts as complete: "ok\n" found at 10 is searched from 12.
    return at != std::string::npos && printed.find('\n', at + text.size() - 1) != std::string::npos;
}

// Through the same doors as the player's keys.
void go_back() {
    // The times are made up. The second fade step comes 1000 after the first, without the host
    // having to wait.
    u32 now = 1;
    rewind_toggle_view();
    rewind_fade_step(now);
    rewind_fade_step(now += 1000);
    rewind_view_input(false, false, false, false, now);
    // Negative steps lead back, so --rewind 300:2 seeks by -2.
    rewind_seek(-options.rewind_steps);
    const u32* pixels;
    i32 width, height;
    if (rewind_menu_render(&pixels, &width, &height) > 0)
        write_png("rewind_strip.png", pixels, (u32)width, (u32)height);
    rewind_view_input(false, false, true, false, now);
}

// Runs at the end of each frame as the GPU's callback. The count goes up first, so the frame
// numbers in the options mean the frame that has just ended. Text is fetched before it is
// searched, and the conditions that end the run come last, so a picture wanted of the final frame
// is still written.
void on_frame() {
    frame_number++;
    if (options.paced) pace_frame();
    restored_this_frame_clear();
    if (!selfcheck_is_replaying()) pad_script_frame(frame_number);
    selfcheck_frame();
    copy_text();
    if (frame_number == options.swap_frame) swap_disc();
    // The range holds each picture asked for in this frame, as one frame may have several.
    for (auto [wanted, end] = options.pictures.equal_range(frame_number); wanted != end; ++wanted)
        write_display(wanted->second);
    // Snapshots are taken only for a run with --rewind, and this frame's turn comes before going
    // back.
    if (options.rewind_frame) rewind_capture_due();
    if (frame_number == options.rewind_frame) go_back();
    for (auto [wanted, end] = options.saves.equal_range(frame_number); wanted != end; ++wanted)
        savestate_request_save(wanted->second);
    // Tested before the frame limit, so text that is completed in the very last frame still counts
    // as success.
    if (whole_line_printed(options.until)) end_run("text printed", 0);
    if (exit_requested) end_run("signal", 1);
    // Running out of frames is the normal end without --until, with status 0, and a failure with
    // it, with status 1.
    if (frame_number >= options.frames)
        end_run(options.until.empty() ? "all frames run" : "text not printed", options.until.empty() ? 0 : 1);
}

// Compares the last extension with its dot, and case matters: "demo.exe" is an .exe, "DEMO.EXE" is
// not.
bool is_a(const char* extension) { return fs::path(options.program).extension() == extension; }

// Compiled code is used only when identify_bios returns a module for the file. Otherwise, or with
// --interpret, the interpreted backend is taken, which works from a general description of the
// image.
const GeneratedBiosModule* choose_backend(const std::string& bios) {
    u32 crc;
    u64 size;
    const GeneratedBiosModule* compiled = options.interpret ? nullptr : identify_bios(bios, &crc, &size);
    if (compiled) return compiled;
    // Static because the backend keeps a pointer to it beyond this call. The shell entry is the
    // same physical address that replace_shell in exe_start.cpp waits for.
    static const BiosImageInfo image = {.kernel_start = 0,
                                        .kernel_end = 0,
                                        .kernel_rom_offset = 0,
                                        .shell_entry = 0x30000,
                                        .deliver_event_return = 0,
                                        .rom_size = BIOS_ROM_BYTES,
                                        .crc32 = 0,
                                        .second_checksum = 0,
                                        .sha256 = "",
                                        .name = "interpreted BIOS",
                                        .shipped = 0};
    return interpreted_bios_backend(&image);
}

// Builds the machine in order: the BIOS backend and image, the clock and the devices, the
// processor context, and last the services that save or replay states. main arms the program start
// only afterwards.
void power_on() {
    executable_folder = BUILT_GAME_FOLDER;
    headless_mode = 1;
    // A .rom program takes the place of the BIOS image itself, so --bios has no effect on it.
    const std::string bios = is_a(".rom") ? options.program : options.bios;
    psx_bios_backend_activate(choose_backend(bios));
    load_bios_file(bios.c_str());
    psx_clock_reset();
    irq_state_reset();
    root_counters_reset();
    dma_reset();
    mdec_init();
    spu_init();
    sound_start();
    sio_reset();
    pad_reset_ports();
    if (!options.cards.empty()) {
        const MemcardPaths standard = {nullptr, 1, nullptr, 1};
        memcard_open_files(options.cards.c_str(), &standard);
    }
    // A ROM image or an EXE runs with no disc in the drive.
    cdrom_init(is_a(".rom") || is_a(".exe") ? nullptr : options.program.c_str());
    cdrom_set_speed_divisor(options.disc_speed);
    cdrom_apply_speed_divisor();
    gpu_init();
    backend_call<&RendererBackend::set_internal_scale>(options.scale);
    gpu_set_frame_callback(on_frame);
    // A default configuration supplies the tolerance and the fallback. The other settings start at
    // 0, and the environment may override them.
    const RuntimeConfig plain;
    const PgxpSettings geometry = {0, 0, 0, (float)plain.pgxp_tolerance, plain.pgxp_position_fallback, 0, 0};
    pgxp_apply_env_overrides(&geometry, nullptr); // PSX_PERSPECTIVE_TEXTURING=1 and its like
    cpu_context_init(&machine);
    if (!options.states.empty()) savestate_init_dirs(options.states, 0x80010000, "bios", 0);
    if (options.rewind_frame) {
        rewind_set_setting(1);
        rewind_init(0x80010000);
    }
    selfcheck_init(&machine, 0x80010000);
    // This only places a request, before the scheduler has run the guest at all.
    if (options.load >= 0) savestate_request_load(options.load);
    const char* const precise = getenv("PSX_PRECISE_SLICE");
    // Only the first character counts: "1" turns it on, while "0", "yes" or an unset variable
    // leaves it off.
    precise_slice_enabled = precise && *precise == '1';
}

void read_options(int count, char** values) {
    // The last column is the letter that the switch below sorts by. It is no short option, since
    // getopt_long gets an empty list of those. The empty entry ends the table.
    static const option names[] = {{"interpret", no_argument, nullptr, 'i'},
                                   {"pads", required_argument, nullptr, 'p'},
                                   {"cards", required_argument, nullptr, 'c'},
                                   {"bios", required_argument, nullptr, 'b'},
                                   {"disc-speed", required_argument, nullptr, 'd'},
                                   {"swap", required_argument, nullptr, 's'},
                                   {"frames", required_argument, nullptr, 'f'},
                                   {"until", required_argument, nullptr, 'u'},
                                   {"paced", no_argument, nullptr, 'P'},
                                   {"scale", required_argument, nullptr, 'S'},
                                   {"expect", required_argument, nullptr, 'e'},
                                   {"picture", required_argument, nullptr, 'g'},
                                   {"out", required_argument, nullptr, 'o'},
                                   {"states", required_argument, nullptr, 'T'},
                                   {"save", required_argument, nullptr, 'a'},
                                   {"load", required_argument, nullptr, 'l'},
                                   {"boot-state", required_argument, nullptr, 'B'},
                                   {"rewind", required_argument, nullptr, 'r'},
                                   {"overlays", required_argument, nullptr, 'O'},
                                   {"game", required_argument, nullptr, 'G'},
                                   {"translate", required_argument, nullptr, 'x'},
                                   {}};
    for (int name; (name = getopt_long(count, values, "", names, nullptr)) != -1;) {
        switch (name) {
        // Paths that are opened later are made absolute here, as main changes into the output
        // folder after the options are read. Picture names stay relative and so land in that
        // folder.
        case 'b': options.bios = fs::absolute(optarg); break;
        case 'd': options.disc_speed = atoi(optarg); break;
        case 's': {
            char* path;
            // strtoull leaves path at the first character after the number: "300:b.cue" gives
            // frame 300 and, one past the colon, "b.cue".
            options.swap_frame = strtoull(optarg, &path, 10);
            options.next_disc = fs::absolute(*path ? path + 1 : path);
            break;
        }
        case 'g': {
            char* path;
            const u64 frame = strtoull(optarg, &path, 10);
            // "120:title.png" names the file, while a bare "120" writes picture.png.
            options.pictures.emplace(frame, *path ? path + 1 : "picture.png");
            break;
        }
        case 'T': options.states = fs::absolute(optarg); break;
        case 'a': {
            char* slot;
            const u64 frame = strtoull(optarg, &slot, 10);
            // "50:2" saves into slot 2 after frame 50, and a bare "50" into slot 0.
            options.saves.emplace(frame, *slot ? atoi(slot + 1) : 0);
            break;
        }
        case 'r': {
            char* steps;
            options.rewind_frame = strtoull(optarg, &steps, 10);
            // Without a count it goes back by one snapshot.
            options.rewind_steps = *steps ? atoi(steps + 1) : 1;
            break;
        }
        case 'l': options.load = atoi(optarg); break;
        case 'B': boot_state_path = fs::absolute(optarg); break;
        case 'f': options.frames = strtoull(optarg, nullptr, 10); break;
        case 'S': options.scale = atoi(optarg); break;
        case 'P': options.paced = true; break;
        case 'u': options.until = optarg; break;
        case 'e': options.expect = fs::absolute(optarg); break;
        case 'i': options.interpret = true; break;
        // Read at once, so the path needn't be made absolute.
        case 'p': pad_script_load(optarg); break;
        case 'c': options.cards = fs::absolute(optarg); break;
        // Stays as given, because main uses it before the current folder changes.
        case 'o': options.out = optarg; break;
        case 'O': options.overlays = fs::absolute(optarg); break;
        case 'x': xlate_init(fs::absolute(optarg), "en"); break;
        case 'G': options.game = fs::absolute(optarg); break;
        default: fputs(USAGE, stderr); exit(1);
        }
    }
    // getopt_long leaves optind at the first argument that is no option. Exactly one has to
    // remain, the program.
    if (optind + 1 != count) {
        fputs(USAGE, stderr);
        exit(1);
    }
    options.program = fs::absolute(values[optind]);
}

} // namespace

int main(int count, char** values) {
    // The order matters: relative paths are resolved against the caller's folder first, and only
    // then does the output folder become the current one.
    read_options(count, values);
    fs::create_directories(options.out);
    fs::current_path(options.out);
    install_crash_handlers();
    power_on();
    if (!options.overlays.empty()) overlays_start(options.overlays, options.game);
    // An EXE waits for the shell's entry and a disc gets the guards for compiled code. A ROM image
    // needs neither and just runs from reset.
    if (is_a(".exe"))
        exe_start_arm(options.program.c_str());
    else if (!is_a(".rom"))
        disc_start_arm(options.program.c_str());
    trace_rings_arm_from_environment();
    // Registered only now, so an exit over bad options or an unusable EXE leaves no pictures and
    // no report of a stopped run.
    atexit(explain_exit);
    started = std::chrono::steady_clock::now();
    pad_script_frame(0); // what is held before the first frame
    psx_scheduler_run(&machine);
    // Reached only when the scheduler returns by itself; the other ends leave through exit.
    end_run("the guest program returned", 0);
}

// One pass over the words after the program's name.
#include "frontend/start/command_line.h"

#include "base/environment.h"
#include "base/host_services.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

u8 from_launcher;

// Paths with spaces may arrive as several words: the longest run of words that names an existing file counts.
// Moves `index` from the option to the last word of its value.
static std::string read_path_option(int argc, char** argv, int& index) {
    std::string value = argv[++index], candidate = value;
    int last = index;
    for (int word = index + 1; word < argc && strncmp(argv[word], "--", 2) != 0; word++) {
        candidate += (candidate.empty() ? "" : " ") + std::string(argv[word]);
        if (!path_exists(candidate)) continue;
        value = candidate;
        last = word;
    }
    index = last;
    return value;
}

static void read_renderer(const std::string& word, i32& request) {
    if (word == "software") request = 0;
    if (word == "opengl") request = 1;
    if (word == "vulkan") request = 2;
}

static std::string address(const char* word) { return {word, strnlen(word, NETPLAY_ADDRESS_BYTES)}; }

// Options without a value; answers whether `word` is one.
static bool read_switch(const std::string& word, NetplayConfig& netplay) {
    from_launcher |= word == "--from-launcher";
    headless_mode |= word == "--headless";
    netplay.enabled |= word == "--netplay";
    return word == "--from-launcher" || word == "--headless" || word == "--netplay" || word == "--launcher" ||
           word == "--no-launcher"; // the last two mean something to the launcher alone
}

// Options with a value, at argv[index]; answers whether it is one and moves `index` to the value's last word.
static bool read_option(int argc, char** argv, int& index, StartupOptions& options, NetplayConfig& netplay) {
    const struct {
        const char* name;
        std::string& path;
    } paths[] = {{"--bios", options.bios_path},
                 {"--game", options.game_path},
                 {"--disc", options.disc_path},
                 {"--memcard-dir", options.memcard_dir}};
    const std::string name = argv[index];
    for (const auto& [path_name, path] : paths) {
        if (name != path_name) continue;
        path = read_path_option(argc, argv, index);
        options.bios_explicit |= name == "--bios";
        return true;
    }

    const char* value = argv[index + 1];
    const i32 number = (i32)strtol(value, nullptr, 10);
    if (name == "--renderer")
        read_renderer(value, options.renderer_request);
    else if (name == "--window-title")
        options.window_title = value;
    else if (name == "--net-slot")
        netplay.slot = number;
    else if (name == "--net-input-player")
        netplay.input_player = number;
    else if (name == "--net-bind")
        netplay.bind = address(value);
    else if (name == "--net-peer")
        netplay.peer = address(value);
    else if (name == "--net-delay")
        netplay.delay = number;
    else if (name == "--net-session-id")
        netplay.session_id = (u32)strtoul(value, nullptr, 10);
    else if (name != "--debug-port" && name != "--netplay-query")
        return false;
    netplay.enabled |= name.starts_with("--net-");
    index++;
    return true;
}

static void read_positional(const char* word, StartupOptions& options) {
    if (options.bios_explicit) {
        fprintf(stderr, "vantrel: ignoring unexpected positional argument after BIOS selection: %s\n", word);
        return;
    }
    options.bios_path = word;
    options.bios_explicit = true;
}

bool asks_for_help(int argc, char** argv) {
    return std::any_of(argv + std::min(argc, 1), argv + argc,
                       [](const char* word) { return !strcmp(word, "--help") || !strcmp(word, "-h"); });
}

void print_help(const char* program) {
    printf("Usage: %s [options]\n"
           "  --disc PATH           the game's disc image: .cue, .iso or .chd\n"
           "  --game PATH           the game's description, game.toml\n"
           "  --bios PATH           a BIOS image of your own console\n"
           "  --memcard-dir FOLDER  where memory cards and save states are kept\n"
           "  --renderer NAME       opengl or software\n"
           "  --window-title TEXT\n"
           "  --from-launcher       Escape, or Back and Start, held: the program ends\n"
           "  --headless            without window and sound\n"
           "  --help                this list\n"
           "Without --disc the program plays the disc that settings.toml, game.toml or disc.cfg name.\n",
           program);
}

void read_command_line(int argc, char** argv, StartupOptions& options, NetplayConfig& netplay) {
    for (int index = 1; index < argc; index++) {
        const char* word = argv[index];
        if (read_switch(word, netplay)) continue;
        if (index + 1 < argc && read_option(argc, argv, index, options, netplay)) continue;
        if (*word != '-')
            read_positional(word, options);
        else
            fprintf(stderr, "vantrel: %s is no option, or lacks its value; --help lists them\n", word);
    }
    headless_mode |= env_flag("PSX_HEADLESS", 0);
}

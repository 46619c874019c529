// The program: start-up's steps in their order, the last of which runs the guest.
#include "base/host_services.h"
#include "frontend/sound/sound_search.h"
#include "frontend/start/message_window.h"
#include "frontend/start/startup.h"
#include "reports/fatal_stop.h"

#include <cstdio>

static int (*const steps[])(Startup& startup) = {
    read_game_description, read_settings,     prepare_card_folder,
    arm_game_options,      read_mods,         set_up_overlays,
    choose_disc,           activate_mods,     choose_bios,
    mount_mod_disc,        load_bios,         choose_renderer,
    start_devices,         open_memory_cards, open_host,
    refuse_netplay,        create_machine,    decide_boot_mode,
    prepare_save_states,   arm_traces,        run_guest,
};

int main(int argc, char** argv) {
    if (show_message_of_parent(argc, argv)) return 0;
    try_sound_for_parent(argc, argv);
    if (asks_for_help(argc, argv)) {
        print_help(argv[0]);
        return 0;
    }
    static char buffers[2][8192];
    setvbuf(stdout, buffers[0], _IOLBF, sizeof buffers[0]);
    setvbuf(stderr, buffers[1], _IOLBF, sizeof buffers[1]);
    fprintf(stderr, "vantrel: main() entered\n");
    install_crash_handlers();
    arm_diagnostics();
    show_messages_in_windows();

    static Startup startup; // outlives main: exit handlers still read it
    startup.program = argc > 0 ? argv[0] : "";
    netplay_config_from_env(startup.netplay);
    read_command_line(argc, argv, startup.options, startup.netplay);
    for (auto step : steps) {
        messages_before_step = messages_shown;
        const int status = step(startup);
        if (status != GO_ON) return status;
        if (exit_requested) return 0;
    }
    return 0;
}

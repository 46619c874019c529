// Brings the emulated devices to their power-on state and puts the disc into the drive.
#include "base/host_services.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/root_counters.h"
#include "config/host_choices.h"
#include "disc/boot_executable.h"
#include "disc/disc_identity.h"
#include "disc/disc_selection.h"
#include "drive/cdrom.h"
#include "frontend/frames/pacing.h"
#include "frontend/input/light_guns.h"
#include "frontend/input/pad_slots.h"
#include "frontend/start/disc_gate.h"
#include "frontend/start/startup.h"
#include "gpu/gpu.h"
#include "movie/mdec.h"
#include "ports/controller_port.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/code_guards.h"
#include "sound/spu.h"

#include <algorithm>
#include <fstream>

namespace fs = std::filesystem;

static void reset_devices(const Startup& startup) {
    dma_reset();
    mdec_init();
    root_counters_reset();
    irq_state_reset();
    sio_reset();
    read_event_step_switch();
    connect_pads(startup.netplay.enabled);
    connect_light_guns();
    const Setting<bool>& choice = startup.settings.spu_hq;
    const bool shadow = choice.set ? choice.value : startup.game.runtime.spu_hq;
    spu_set_shadow_setting(shadow);
    if (shadow) printf("vantrel: SPU float-shadow enabled (verified-enhancement)\n");
    spu_init();
}

static bool mount_disc(const fs::path& disc) {
    cdrom_init(disc.empty() ? nullptr : disc.c_str());
    if (disc.empty() || cdrom_disc_present()) return true;
    const DiscImageSelection selection = disc_resolve_image_path(disc);
    std::string text =
        "The disc image was found and verified, but the CD-ROM drive could not mount it, so the game would boot with an empty drive.\n\nSelected:\n" +
        disc.string();
    if (selection.mount_path != selection.requested_path)
        text += "\nMounted as:\n" + selection.mount_path.string();
    if (!selection.notice.empty()) text += "\n\n" + selection.notice;
    text +=
        "\n\nIf this is a .cue, check that every FILE line it names exists next to it; selecting the .bin directly also works.";
    show_message("Disc Could Not Be Mounted", text.c_str());
    return false;
}

static void hand_over_disc_list(const Startup& startup) {
    if (startup.game.discs.size() < 2) return;
    std::vector<std::string> paths;
    for (const fs::path& disc : startup.game.discs)
        paths.push_back(disc_resolve_image_path(disc).mount_path.string());
    std::vector<const char*> texts;
    for (const std::string& path : paths) texts.push_back(path.c_str());
    cdrom_set_disc_list(texts.data(), (i32)texts.size(), disc_number(startup));
}

static void add_warm_routes(const std::vector<WarmCdRoute>& routes) {
    constexpr size_t ROUTES_MAX = 16;
    for (size_t i = 0; i < std::min(routes.size(), ROUTES_MAX); i++) {
        const WarmCdRoute& route = routes[i];
        const i32 budget = std::clamp((i32)route.instant_max_per_frame, 1, 4096);
        cdrom_add_warm_route((i32)route.arm_lba, route.lbas.data(), (u32)route.lbas.size(), budget);
        cdrom_enable_warm_routes(1);
        printf("vantrel: warm CD route armed at LBA %d (%zu entries, %d sectors/frame)\n", (i32)route.arm_lba,
               route.lbas.size(), budget);
    }
}

static void follow_disc_region(const Startup& startup) {
    DiscInspection disc;
    if (!startup.mounted_disc.empty())
        disc = disc_inspect(startup.mounted_disc, startup.game.id, startup.game.disc_crc,
                            startup.game.has_disc_crc, 0, nullptr);
    if (disc.region == "PAL") cdrom_set_region_string("SCEE");
    if (disc.region == "NTSC-J") cdrom_set_region_string("SCEI");
    if (disc.region == "NTSC-U") cdrom_set_region_string("SCEA");
    if (!disc.region.empty())
        printf("vantrel: disc region %s (serial %s)\n", disc.region.c_str(), disc.serial.c_str());
    gpu_set_pal(disc.region == "PAL");
    update_guest_video_pacing();
}

static std::vector<u8> read_local_executable(const fs::path& path) {
    std::error_code error;
    const u64 size = fs::is_regular_file(path, error) ? fs::file_size(path, error) : 0;
    if (error || size <= EXE_HEADER_BYTES || size > EXE_BYTES_MAX) return {};
    std::vector<u8> bytes(size);
    std::ifstream file(path, std::ios::binary);
    return file.read((char*)bytes.data(), (std::streamsize)size) ? bytes : std::vector<u8>();
}

// Compiled code runs only where guest memory still equals this copy of the executable.
static void arm_text_image_guard(const Startup& startup) {
    static std::vector<u8> executable; // for the whole run
    std::string source = "local EXE", name = startup.game.exe_path.filename().string();
    executable = read_local_executable(startup.game.exe_path);
    if (executable.empty()) {
        executable = read_boot_executable(startup.mounted_disc, name);
        source = "disc " + name;
    }
    if (executable.size() <= EXE_HEADER_BYTES) {
        printf(
            "vantrel: WARNING: text image guard NOT armed (no local EXE, no disc boot EXE) — native text dispatch will be conservative\n");
        return;
    }
    const u32 length = (u32)executable.size() - EXE_HEADER_BYTES, start = startup.game.load_address;
    if (!set_text_image_guard(start & 0x1FFFFFFF, executable.data() + EXE_HEADER_BYTES, length)) {
        printf("vantrel: %s is not the executable that was compiled in: it is interpreted\n", source.c_str());
        return;
    }
    printf("vantrel: text image guard armed (0x%08X..0x%08X, %s)\n", start, start + length, source.c_str());
    if (const u32 changed = text_functions_changed())
        printf("vantrel: %u functions are not those that were compiled in: they are interpreted\n", changed);
}

// The mods' choice goes before the game description's.
static void set_disc_speed(const RuntimeConfig& game) {
    i32 divisor = game.disc_speed == "4x"        ? 4
                  : game.disc_speed == "2x"      ? 2
                  : game.disc_speed == "instant" ? 0
                                                 : 1;
    i32 budget = game.has_instant_max_per_frame ? (i32)game.instant_max_per_frame : 0;
    if (host_choices.disc_speed_request_divisor >= 0) divisor = host_choices.disc_speed_request_divisor;
    if (host_choices.disc_speed_request_instant_budget > 0)
        budget = host_choices.disc_speed_request_instant_budget;
    if (budget) cdrom_set_instant_budget(budget);
    cdrom_set_speed_divisor(divisor);
    if (divisor != 1)
        printf("vantrel: disc speed divisor=%d (applied post-BIOS, instant budget %d/frame)\n", divisor,
               cdrom_instant_budget());
}

int start_devices(Startup& startup) {
    reset_devices(startup);
    if (!mount_disc(startup.mounted_disc)) return 1;
    hand_over_disc_list(startup);
    add_warm_routes(startup.game.runtime.warm_cd_routes);
    follow_disc_region(startup);
    if (startup.has_game()) arm_text_image_guard(startup);
    set_disc_speed(startup.game.runtime);
    return GO_ON;
}

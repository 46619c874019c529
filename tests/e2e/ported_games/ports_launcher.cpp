// A launcher whose catalogue lists two games of another console: one on a disc, one in a package.
#include "other_launchers/ported_settings/port_settings.h"
#include "other_launchers/ported_sources/port_sources.h"
#include "start/launcher.h"

using namespace cvf::hub;

// Starts the real launcher with a made-up catalogue. Port fills in what both games share and picks
// the source file's name by kind, so the disc game asks for harbour.iso and the package game for a
// name of sixteen hex digits. main adds the sources and settings for ports, describes the hub and
// hands over to RunLauncher, whose result becomes the exit status.
static GameInfo Port(const char* id, const char* title, uint32_t title_id, GameKind kind) {
    return {
        .id = id,
        .title = title,
        .exe_name = "port.exe",
        .short_name = id,
        .title_id = title_id,
        .accent = {0.2f, 0.6f, 0.9f, 1.0f},
        .blurb = "For a test",
        .kind = kind,
        .source_version = "1.0",
        .source_file = kind == Xbox360Disc ? "harbour.iso" : "0123456789ABCDEF",
        .source_size = "4 MB",
        .source_sha1 = "A9993E364706816ABA3E25717850C26C9CD0D89D",
        .source_md5 = "900150983CD24FB0D6963F7D28E17F72",
        .source_crc32 = "352441C2",
        .media_id = "2F0A11C7",
        .size_text = "about 4 MB",
        .variants = {},
        .options = {},
    };
}

int main(int count, char** words) {
    // Both additions are made before RunLauncher takes over, since it returns only with the
    // program's result.
    AddPortSources();
    AddPortSettings();
    HubInfo hub;
    hub.product_name = "Ports";
    hub.id = hub.short_name = hub.data_dir_name = "ports";
    hub.version = "1.0";
    hub.tagline = "Games of another console";
    hub.region_text = "World";
    hub.catalog = {Port("harbour", "Lantern Harbour", 0x4D53A001, Xbox360Disc),
                   Port("orchard", "Copper Orchard", 0x5841A002, Xbox360Package)};
    return RunLauncher(hub, count, words);
}

// Rooms call only those below them; what a lower one wants of a higher one is a function pointer in its own
// header. This is their map. It is linked into every program that holds a console and runs before main, so
// that no way to start one can miss it. Windows, reports and save states connect themselves when a player's
// run begins: other programs do without.
#include "bios/bios_modules.h"
#include "bus/capture.h"
#include "bus/dma.h"
#include "bus/memory_bus.h"
#include "drive/cdrom.h"
#include "geometry/perspective.h"
#include "gpu/widescreen.h"
#include "mods/features.h"
#include "mods/packages/plan.h"
#include "overlays/capture.h"
#include "overlays/library_cache.h"
#include "processor/hook_registry.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/native_overlays.h"
#include "states/state_file.h"
#include "widescreen/sites.h"

static constexpr BusListener disc_to_overlays = {nullptr, nullptr, overlay_capture_preserve_outgoing,
                                                 overlay_capture_note_dma_block};

[[gnu::constructor]] static void connect_rooms() {
    cdrom_dma_waits = dma_cdrom_pending;                  // drive asks bus: is a sector being fetched?
    gte_screen_is_2d = widescreen_is_2d_screen;           // geometry asks gpu: does a menu or a movie show?
    gte_picture_is_widened = widescreen_geometry_widened; // geometry asks gpu: is there more at the sides?
    widescreen_changed = interpreter_sites_update;        // gpu tells widescreen: the game computes otherwise
    guarded_store = code_guards_note_store;               // bus tells processor: a store may change code
    block_loaded = mark_code_pages_written;               // bus tells processor: so may a whole block
    bus_listener = &disc_to_overlays;        // bus tells overlays: a disc or a save state replaces code
    savestate_exchange_bios = bios_exchange; // states tells bios: a state calls into another image
    // processor asks overlays: is there compiled code for this address?
    native_library_source = {overlay_demand_load, overlay_cache_knows_entry};

    // What mods can switch on registers with the processor, where their packages ask for it.
    register_built_in_features();
    register_game_hooks();
    is_mod_plugin_usable = mod_registry_usable;
}

/*
 * Ties overlay capture and the native runtime to one folder: captures go to captures.json,
 * compiled libraries come from cache, and the game's id and configuration hash are handed to the
 * runtime along with it.
 */
#include "overlays.h"

#include "config/game_config.h"
#include "overlays/capture.h"
#include "overlays/capture_store.h"
#include "overlays/native_runtime.h"
#include "overlays/overlays.h"

void overlays_start(const std::filesystem::path& folder, const std::filesystem::path& description) {
    const GameConfig game = load_game_config(description);
    overlay_capture_set_path(folder / "captures.json");
    capture_store_armed = true;
    native_runtime_init((folder / "cache").c_str(), game.id.c_str(), codegen_config_hash(game));
}

void overlays_finish() {
    // end_run calls this with or without --overlays, so the flag decides whether there is anything
    // to shut down.
    if (capture_store_armed) overlay_shutdown();
}

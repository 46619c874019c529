// Keys that the readers of game.toml and settings.toml take, check and keep for the files' sake, since other
// versions of this program know them. Nothing here uses them; at most the hash over the game's description
// counts them.
#pragma once

#include "config/setting.h"

#include <filesystem>
#include <string>
#include <vector>

struct LanguageEntry {
    std::string code;
    std::string label;
};

struct UnusedRuntimeKeys {
    bool has_debug_port = false;
    u16 debug_port = 0;
    std::vector<LanguageEntry> languages;
    bool has_memcard_dir = false;
    bool has_disc_speed = false;
    bool hide_hidden_mod_features = false;
    bool offer_turbo_loads = false;
    bool has_offer_turbo_loads = false;
    bool has_overlay_region_floor = false;
    bool has_quillet_timing = false;
    std::string quillet_timing_mode = "stock";
    i32 quillet_timing_extra_early = 0;
    i32 quillet_timing_extra_late = 0;
    bool texture_window_batching = false;
    bool offer_frame_interpolation = true;
    bool offer_skip_fmv = true;
    bool has_pad_modes = false;
    bool lock_device = false;
    bool has_multitap_port = false;
    u32 multitap_port = 1;
    bool has_multitap_analog = false;
    bool multitap_analog = true;
    bool has_anti_deadzone = false;
};

struct UnusedSettings {
    Setting<bool> skip_launcher = false;
    Setting<std::string> player_name;
    Setting<std::string> lobby_url;
    Setting<bool> adaptive_view = false;
    Setting<bool> multitap = true;
    Setting<bool> multitap_analog = true;
    Setting<std::string> quillet_mode = std::string("stock");
    Setting<i32> extra_early = 0;
    Setting<i32> extra_late = 0;
};

struct UnusedGameKeys {
    u32 stack_base = 0;
    std::string disc_sha1;
    std::string local_viewport_renderer;
    std::filesystem::path bios_thunks;
    std::filesystem::path bios_config;
    std::filesystem::path out_dir;
    std::string out_stem;
    std::vector<u32> data_shard_funcs;
    std::vector<u32> hot_funcs;
    bool load_charge_batch = false;
    std::vector<u32> load_charge_batch_funcs;
    u32 vsync_query_func = 0;
    u32 vsync_query_counter_addr = 0;
    u32 vsync_query_gpustat_ptr_addr = 0;
    u32 vsync_query_timer1_ptr_addr = 0;
    u32 vsync_query_timer1_cache_addr = 0;
    std::vector<u32> event_horizon_sites;
    std::vector<u32> event_horizon_extra_sites;
    bool event_horizon_any = false;
    std::vector<u32> backdrop_unsquash_funcs;
    bool nw_flat_backdrop = false;
    bool offer = true;
    bool adaptive_view = false;
    bool offer_ultrawide = false;
};

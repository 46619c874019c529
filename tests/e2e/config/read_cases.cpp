// e2e_config CASES OUT: writes what the program makes of each case's file to OUT/CASE.txt and fails when that
// isn't the case's expected.txt.
#include "config/game_config.h"
#include "config/game_option_decls.h"
#include "config/user_settings.h"
#include "support/files.h"

#include <algorithm>
#include <iostream>
#include <sstream>

#include <fmt/format.h>

namespace fs = std::filesystem;

static std::string text(bool value) { return value ? "true" : "false"; }
static std::string text(i32 value) { return fmt::format("{}", value); }
static std::string text(i64 value) { return fmt::format("{}", value); }
static std::string text(u8 value) { return fmt::format("{}", value); }
static std::string text(u16 value) { return fmt::format("{}", value); }
static std::string text(u32 value) { return fmt::format("0x{:X}", value); }
static std::string text(double value) { return fmt::format("{}", value); }
static std::string text(const std::string& value) { return "\"" + value + "\""; }
static std::string text(const fs::path& value) { return text(value.string()); }
static std::string text(const AspectRatio& value) { return fmt::format("{}:{}", value.num, value.den); }

template <typename... Values> static std::string row(const Values&... values) {
    std::string out;
    ((out += (out.empty() ? "" : " ") + text(values)), ...);
    return "{" + out + "}";
}

static std::string text(const LanguageEntry& entry) { return row(entry.code, entry.label); }
static std::string text(const RecompilerPatch& patch) {
    return row(patch.id, patch.address, patch.expected, patch.replacement, patch.note);
}
static std::string text(const SignedXBoundDecl& bound) { return row(bound.address, bound.expected); }
static std::string text(const CullKeepDecl& keep) { return row(keep.address, keep.expected, keep.result); }
static std::string text(const CullAngleDecl& angle) { return row(angle.address, angle.expected); }
static std::string text(const MaskedRejectDecl& reject) {
    return row(reject.address, reject.expected, reject.reject_mask);
}
static std::string text(const AspectConeSiteDecl& site) {
    return row(site.address, site.expected, site.cosine_threshold, site.object_reg, site.x_reg, site.z_reg,
               site.y_reg, site.queue_guard);
}
static std::string text(const DrawDistanceClampSite& site) {
    return row(site.address, site.expected, site.reg, site.max);
}
static std::string text(const GameOptionDecl& option) {
    return row(option.name, option.addr, option.size, option.init_store_pc, option.has_range, option.min,
               option.max);
}

template <typename List> static std::string list_text(const List& list) {
    std::string out;
    for (const auto& value : list) out += (out.empty() ? "" : ", ") + text(value);
    return "[" + out + "]";
}
template <typename Value> static std::string text(const std::vector<Value>& list) { return list_text(list); }
static std::string text(const WarmCdRoute& route) {
    return row(route.arm_lba, route.instant_max_per_frame) + text(route.lbas);
}
static std::string text(const u32 (&three)[3]) { return list_text(three); }
template <typename Value> static std::string text(const Setting<Value>& setting) {
    return text(setting.value) + (setting.set ? " (set)" : "");
}
template <typename Value> static std::string text(const std::array<Setting<Value>, 5>& players) {
    return list_text(players);
}

#define FIELD(record, name) out << #name " = " << text(record.name) << "\n"

static void write_runtime(std::ostream& out, const RuntimeConfig& runtime) {
#define R(name) FIELD(runtime, name)
    R(has_debug_port), R(debug_port), R(language), R(languages), R(has_window_title), R(window_title);
    R(has_controller), R(controller), R(has_memcard_dir), R(memcard_dir), R(has_disc_speed), R(disc_speed);
    R(has_instant_max_per_frame), R(instant_max_per_frame), R(warm_cd_routes), R(fast_boot), R(openbios);
    R(bios_hle), R(bios_hle_keep_intro), R(hide_hidden_mod_features), R(hle_scheduler), R(overlay_cache);
    R(overlay_capture_history), R(overlay_capture_persist_dir), R(turbo_loads), R(has_turbo_loads);
    R(offer_turbo_loads), R(has_offer_turbo_loads), R(turbo_audio_sink), R(idle_skip);
    R(has_overlay_autocompile_cmd), R(overlay_autocompile_cmd), R(has_overlay_autocompile_cmd_tcc);
    R(overlay_autocompile_cmd_tcc), R(overlay_backend), R(has_overlay_region_floor), R(overlay_region_floor);
    R(overlay_native_block), R(has_quillet_timing), R(quillet_timing_mode), R(quillet_timing_extra_early);
    R(quillet_timing_extra_late);

    R(supersampling), R(depth24_trailing_margin), R(internal_resolution), R(resolution_reference_lines);
    R(window_width), R(antialiasing), R(texture_filtering), R(fmv_filter), R(renderer),
        R(geometry_correction);
    R(perspective_texturing), R(pgxp_cpu_mode), R(pgxp_tolerance), R(pgxp_position_fallback);
    R(pgxp_preserve_projection), R(pgxp_mod_only), R(offer_vulkan), R(texture_window_batching);
    R(low_latency_input), R(vsync), R(frame_interpolation), R(frame_interpolation_fps);
    R(offer_frame_interpolation), R(crt_filter), R(scanlines), R(scanline_strength), R(auto_skip_fmv);
    R(offer_skip_fmv), R(fmv_skip_total_table), R(fmv_skip_movie_id), R(fmv_skip_end_total),
        R(fmv_skip_no_xa);
    R(fmv_skip_no_xa_hold), R(aspect_ratio_num), R(aspect_ratio_den), R(buffer_ms), R(spu_hq);

    R(has_pad_modes), R(p1_mode), R(p2_mode), R(has_p1_device), R(has_p2_device), R(p1_device), R(p2_device);
    R(lock_mode), R(lock_device), R(guncon_ports), R(has_deadzone), R(deadzone), R(has_multitap_port);
    R(multitap_port), R(has_multitap_analog), R(multitap_analog), R(legacy_pad_config), R(has_anti_deadzone);
    R(anti_deadzone);
#undef R
}

static void write_widescreen(std::ostream& out, const GameConfig& config) {
#define C(name) FIELD(config, name)
    C(sprite_tag_funcs), C(sprite_anchor_addr), C(hud_sprt_squash), C(auto_ui_squash), C(auto_ui_anchor);
    C(bias_sites), C(bias_lower_sites), C(range_sites), C(a1_sites), C(screen_x_sites), C(slti_sites);
    C(slti_lower_sites), C(bltz_sites), C(negsub_sites), C(vxrange_sites), C(depth_sites), C(plane_nx_sites);
    C(xclip_load_sites), C(nclip_keep_sites), C(nclip_exact_sites), C(branch_keep_sites), C(bgez_sites);
    C(clip_edge_x_load_sites), C(clip_edge_width), C(cull_keep), C(cull_angle), C(masked_reject);
    C(guard_pixels), C(activation_guard_pixels), C(screen_w_imms), C(screen_h_imms), C(backdrop_x_sites);
    C(backdrop_unsquash_funcs), C(dome_call_sites), C(auto_screen_x), C(auto_backdrop), C(full_2d);
    C(gte_game_mode), C(precise_nclip), C(gameplay_state_addr), C(gameplay_state_values), C(native_wide);
    C(nw_hud_corners), C(nw_left_hud_packet_lo), C(nw_left_hud_packet_hi), C(nw_backdrop), C(clear_reveal);
    C(nw_flat_backdrop), C(nw_phase_backdrop), C(nw_textured_edges), C(nw_textured_edge_scale);
    C(nw_full_mirror), C(signed_x_bounds), C(offer), C(offer_vulkan), C(adaptive_view), C(offer_ultrawide);

    C(aspect_cone_sites), C(aspect_cone.forward_addr), C(aspect_cone.object_type_offset);
    C(aspect_cone.object_reg), C(aspect_cone.x_reg), C(aspect_cone.z_reg), C(aspect_cone.y_reg);
    C(aspect_cone.hysteresis_pixels), C(aspect_cone.queue_reserve), C(aspect_cone.queue_count_addrs);
    C(aspect_cone.queue_capacities), C(aspect_cone.queue_type_masks);

    C(bg2d.count_site), C(bg2d.startcol_site), C(bg2d.startx_site), C(bg2d.stream_left_site);
    C(bg2d.stream_right_site), C(bg2d.bufbase_site), C(bg2d.cap_site), C(bg2d.layer_base), C(bg2d.ring_base);
    C(bg2d.map_size_addr), C(bg2d.layer_stride_addr), C(bg2d.ring_cols), C(bg2d.layer_count);
    C(bg2d.layer_struct_stride), C(bg2d.init_func), C(bg2d.packet_cap);
}

static void write_game(std::ostream& out, const fs::path& path) {
    GameConfig config = load_game_config(path);
    out << "codegen_config_hash = " << text(codegen_config_hash(config)) << "\n\n";
    C(config_path), C(project_root), C(name), C(id), C(region), C(players), C(exe_path), C(load_address);
    C(entry_pc), C(text_size), C(stack_base), C(discs), C(disc_serials), C(has_disc_crc), C(disc_crc);
    C(disc_sha1), C(require_cue), C(required_tracks), C(has_required_leadout_lba), C(required_leadout_lba);
    C(required_disc_fp), C(required_disc_fps), C(local_viewport), C(local_viewport_aspect);
    C(local_viewport_renderer), C(local_viewport_state_addr), C(local_viewport_state_values);

    C(seeds), C(bios_thunks), C(bios_config), C(out_dir), C(strict), C(discovery), C(out_stem), C(patches);
    C(data_shard_funcs), C(mod_function_entry_funcs), C(mod_instruction_sites), C(hot_funcs);
    C(load_charge_batch), C(load_charge_batch_funcs), C(vsync_query_func), C(vsync_query_counter_addr);
    C(vsync_query_gpustat_ptr_addr), C(vsync_query_timer1_ptr_addr), C(vsync_query_timer1_cache_addr);
    C(event_horizon_sites), C(event_horizon_extra_sites), C(event_horizon_any);
    write_widescreen(out, config);
    C(draw_distance_clamps);
    write_runtime(out, config.runtime);
#undef C
}

static void write_settings(std::ostream& out, const fs::path& path) {
    UserSettings settings = load_user_settings(path);
#define S(name) FIELD(settings, name)
    S(syntax_error), S(read_error), S(renderer), S(supersampling), S(internal_resolution), S(window_width);
    S(antialiasing), S(texture_filtering), S(fmv_filter), S(geometry_correction), S(perspective_texturing);
    S(crt_filter), S(scanlines), S(scanline_strength), S(fxaa), S(sharpen), S(brightness), S(upscaler);
    S(upscaler_sharpness), S(fps_counter), S(crosshair), S(crosshair_style), S(crosshair_size), S(aim_speed);
    S(auto_skip_fmv), S(turbo_loads), S(fast_boot), S(bios_hle), S(fullscreen), S(low_latency_input),
        S(vsync);
    S(frame_interpolation), S(frame_interpolation_fps), S(skip_launcher), S(player_name), S(lobby_url);
    S(aspect_ratio), S(adaptive_view), S(rewind), S(rewind_depth), S(rewind_interval), S(rewind_pad);
    S(save_state_menu_pad), S(fast_forward_pad), S(fast_forward_toggle_pad), S(spu_hq), S(frequency),
        S(volume);
    S(latency_ms), S(monitor), S(stretch), S(fmv_fill), S(bios_path), S(disc_path), S(disc_selected);
    S(memcard_dir), S(memcard_card1), S(memcard_card2), S(memcard_enable1), S(memcard_enable2);
    S(player_device), S(player_mode), S(player_deadzone), S(deadzone), S(multitap), S(multitap_analog);
    S(language), S(quillet_mode), S(extra_early), S(extra_late);
#undef S
}

static void write_options(std::ostream& out, const fs::path& path) {
    for (const GameOptionDecl& option : load_game_option_decls(path)) out << text(option) << "\n";
}

// The case's folder is written as "{}", so that the result is the same everywhere.
static std::string describe(const fs::path& folder) {
    std::ostringstream out;
    try {
        if (fs::exists(folder / "game.toml")) write_game(out, folder / "game.toml");
        if (fs::exists(folder / "settings.toml")) write_settings(out, folder / "settings.toml");
        if (fs::exists(folder / "game_options.toml")) write_options(out, folder / "game_options.toml");
    } catch (const std::exception& error) {
        out.str("");
        out << error.what() << "\n";
    }
    std::string result = out.str(), root = folder.string();
    for (size_t at; (at = result.find(root)) != std::string::npos;) result.replace(at, root.size(), "{}");
    return result;
}

int main(int, char** arguments) {
    const fs::path out = arguments[2];
    int read = 0, wrong = 0;
    for (const auto& entry : fs::directory_iterator(arguments[1])) {
        const std::string result = describe(fs::absolute(entry.path()));
        const fs::path written = out / (entry.path().filename().string() + ".txt");
        write_file(written, result);
        read++;
        if (result == read_file(entry.path() / "expected.txt")) continue;
        wrong++;
        std::cout << "differ: " << written.string() << " " << (entry.path() / "expected.txt").string()
                  << "\n";
    }
    std::cout << read << " cases read, " << wrong << " wrong\n";
    return read == 0 || wrong > 0;
}

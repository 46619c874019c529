// What the machine core calls of subsystems that this program doesn't have yet: save states, mods,
// widescreen, translations and compiled overlays. later_services.cpp holds the neutral answers.
#pragma once

#include "base/types.h"
#include "board/cpu_context.h"

C_LINKAGE_BEGIN

// Save states and rewind. `resume_hint`: the guest pc at which the machine stands.
void savestate_service_requests(CpuContext* ctx, u32 resume_hint);
void selfcheck_snapshot_point(CpuContext* ctx, u32 resume_hint);
void rewind_service(CpuContext* ctx, u32 resume_hint);
extern u32 selfcheck_phase; // above 0 while the determinism self-check runs
// Writes a whole save state to a new file; 1 = done. Leaves no file behind when it fails.
int savestate_write_file(CpuContext* ctx, u32 bios_id, u32 entry, const char* path);

// Mods: hooks at functions and instructions, writes into the executable.
extern i32 mod_function_hooks_active;
extern i32 mod_instruction_hooks_active;
extern i32 mod_replacement_hooks_active;
extern i32 mod_function_hook_running;
int mod_dispatch_function_hook(CpuContext* ctx, u32 pc); // 1 = handled, resume_pc = ra
int mod_dispatch_function_replacement(CpuContext* ctx, u32 pc);
void mod_dispatch_instruction_hook(CpuContext* ctx, u32 pc, u32 word);
void mod_apply_boot_plan(u32 pc);

// Translations.
void xlate_function_entry_hook(CpuContext* ctx, u32 pc);

// Draw distance: registers clamped before an instruction runs, sorted by physical address.
typedef struct DrawDistanceSite {
    u32 address, word, reg;
    i32 maximum;
} DrawDistanceSite;
extern DrawDistanceSite draw_distance_sites[256];
extern u32 draw_distance_site_count;
extern i32 draw_distance_enabled;

// Widescreen: state.
extern i32 widescreen_mode; // 0 off, 1 fixed ratio, 2 adaptive
extern i32 widescreen_ratio_num, widescreen_ratio_den;
extern i32 display_aspect_num, display_aspect_den;
extern i32 widescreen_margin_override; // negative = none
extern i32 widescreen_margin_extra, widescreen_margin_doubled;
extern i32 widescreen_clip_edge_width;
extern i32 widescreen_auto_sites_enabled, widescreen_auto_anchor_enabled;
extern u16 widescreen_auto_values_a[8], widescreen_auto_values_b[8];
extern u32 widescreen_auto_count_a, widescreen_auto_count_b;
i32 widescreen_is_2d_screen(void);
i32 widescreen_geometry_widened(void); // wide geometry is on and has an effect
i32 widescreen_margin(void);
void widescreen_note_3d_activity(u32 units);

// Widescreen: is the instruction at `pc` (holding `word`) registered? `index` is its place in the list.
typedef i32 WidescreenFinder(u32 pc, u32* index);
WidescreenFinder widescreen_find_bias_site, widescreen_find_bias_lower_site, widescreen_find_slti_site,
    widescreen_find_slti_lower_site, widescreen_find_range_site, widescreen_find_negsub_site,
    widescreen_find_vxrange_site, widescreen_find_depth_site, widescreen_find_plane_nx_site,
    widescreen_find_xclip_load_site, widescreen_find_bltz_site, widescreen_find_bgez_site,
    widescreen_find_branch_keep_site, widescreen_find_clip_edge_site;
i32 widescreen_angle_site(u32 pc, u32 word, i32* angle);
i32 widescreen_signed_edge_site(u32 pc, u32 word);
i32 widescreen_rescale_store_site(u32 pc);
i32 widescreen_aspect_cone_site(CpuContext* ctx, u32 pc, u32 word, i32 condition, i32* result);
i32 widescreen_match_store_site(const u32* words, u32 count, u32 index);
extern i32 widescreen_sites_active; // 0: every finder answers no

// Widescreen: the value or condition at a site. Without a margin each answers what the game computes.
i32 psx_ws_bgez(i32 x);
i32 psx_ws_bltz(i32 x);
i32 psx_ws_slti(i32 a, i32 b);
i32 psx_ws_slti_lower(i32 a, i32 b);
i32 psx_ws_range(i32 x, i32 bound);
i32 psx_ws_vxrange(i32 x, i32 bound);
i32 psx_ws_negsub_margin(void);
i32 psx_ws_bias(void);
i32 psx_ws_widen_angle(i32 angle);
i32 psx_ws_widen_signed(i32 x);
i32 psx_ws_scale_x(i32 x);
i32 psx_ws_depth_bound(i32 bound);
i32 psx_ws_plane_nx_scale(i32 value);
i32 psx_ws_xclip_load(i32 value);
i32 psx_ws_rescale_x(i32 x);
i32 psx_ws_anchor_shift(i32 x, i32 toward_right, i32 distance);
i32 psx_ws_select_condition(i32 value, i32 forced);
i32 psx_ws_mask_condition(i32 condition, i32 mask);
i32 psx_ws_branch_condition(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_masked_reject(u32 pc, u32 word, i32 value, i32 condition);
i32 psx_ws_keep_site(u32 pc, u32 word, i32 condition, i32* result);
i32 psx_ws_aspect_cone(u32 pc, i32 reject, u32 object, i32 x, i32 y, i32 z);
i32 psx_ws_sprite_tag(CpuContext* ctx);

typedef struct AnchorLogEntry {
    u32 frame, pc;
    i32 value_in, value_out;
    u32 kind;
    i32 parameter;
    u32 r23, r20, r16, width, object_byte;
} AnchorLogEntry;
void widescreen_log_anchor(const AnchorLogEntry* entry);

// Compiled overlays.
extern u8 native_overlay_executing;
extern void* native_overlay_frame; // the native frame now running; null = none
extern u32 native_unit_depth;
extern u8 native_switch_request; // native code must be left for a thread switch
extern u8 native_switch_pending;
extern u8 native_overlay_watch_armed, native_overlay_watch_interrupted;
extern void (*native_unwind_hook)(void);                  // runs once
int native_overlay_dispatch(CpuContext* ctx, u32 target); // 1 = ran it
int native_overlay_try_from_interpreter(CpuContext* ctx, u32 target, u32 zero);
void native_overlay_escape(void);
void native_overlay_unwind_check(u64 stack_mark);
void native_overlay_record_snapshot(u32 entry, const u32* registers_before, CpuContext* ctx, u32 native);
void overlay_cache_clear(void);
void overlay_cache_rescan(void);
void overlay_cache_preload_resident(void);

typedef struct NativeOverlayCandidate {
    u32 entry;
    u32 range_count;
    struct {
        u32 start, length;
    } ranges[16];
    u32 state; // 2 = blacklisted
    u8 validation;
} NativeOverlayCandidate;
extern NativeOverlayCandidate* native_overlay_candidates;
extern u32 native_overlay_candidate_count; // loaded ones
extern const u32* native_overlay_active;   // indices of the candidates in use
extern u32 native_overlay_active_count;
extern u32 native_overlay_usable_count;
extern u32 native_overlay_blacklisted_count;
extern struct NativeSelfModifyingWrite { u32 store_pc, address, width; } native_last_self_modifying_write;
extern u8 overlays_active;
extern const u32* native_entry_bitmap; // one bit per word of RAM; null = none
extern u32 overlay_crc;
void overlay_validation_cache_clear(void);

extern u32 native_irq_poll_nesting; // above 0 the idle skip does nothing

extern struct OverlayLoaderStats {
    u32 in_progress;
    i32 load_freeze, active, valid_count, regions_checked;
    u32 last_crc;
    i32 last_file_found;
    u32 loads, invalidations, revalidations;
    u64 stale_blocked, native_dispatches, interpreted_dispatches;
} overlay_loader_stats;
extern char autocompile_degraded_reason[640]; // empty while the background compiler works

// Data-shard capture: every bus access is reported while it records.
extern i32 datashard_recording;
void datashard_note_read(u32 address);
void datashard_note_write(u32 address, u32 size);
extern struct DatashardPoison {
    u8 armed, poisoned;
    u64 count;
    u64 key, capture_key;
    u32 by_thread_switch, by_dma;
} datashard_poison;

C_LINKAGE_END

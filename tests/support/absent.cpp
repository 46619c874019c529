// Weak stand-ins for services that another part of the team is writing. Tests link this library behind the
// runtime's own, so a real one always wins; whoever lands it deletes its line here. Nothing in here may call
// into the runtime.
#include "core/bios_modules.h"
#include "core/code_guards.h"
#include "core/game_entry.h"
#include "core/gte.h"
#include "core/interpreter_sites.h"
#include "core/precise_slices.h"
#include "core/precision_geometry.h"
#include "devices/cdrom.h"
#include "devices/controller_port.h"
#include "devices/mdec.h"
#include "devices/spu.h"
#include "frontend/host_services.h"
#include "gpu/dma.h"

#define WEAK __attribute__((weak))

// DMA.
WEAK i32 dma_active_depth;
WEAK i32 dma_current_channel = -1;
WEAK u32 dma_current_address, dma_current_bcr, dma_current_start_pc;
WEAK u32 dma_read(u32) { return 0; }
WEAK void dma_write(u32, u32, u32) {}
WEAK void dma_advance(u32) {}
WEAK u32 dma_cycles_to_next_step() { return ~0u; }
WEAK u32 dma_cycles_to_next_event(u32) { return ~0u; }
WEAK u32 dma_cycles_to_next_irq(u32) { return ~0u; }

// Drive, sound, movies, controller port.
WEAK u8 cdrom_read(u32) { return 0; }
WEAK void cdrom_write(u32, u32) {}
WEAK void cdrom_tick(u32) {}
WEAK u32 cdrom_cycles_to_next_event(u32) { return ~0u; }
WEAK u32 spu_control() { return 0; }
WEAK u32 spu_read(u32) { return 0; }
WEAK void spu_write(u32, u32) {}
WEAK u32 mdec_read(u32) { return 0; }
WEAK void mdec_write(u32, u32) {}

WEAK int mem_samples_json(char*, int) { return 0; }

// Geometry.
WEAK void psx_gte_command(CpuContext*, u32) {}
WEAK u32 psx_gte_read_data(CpuContext* ctx, u32 n) { return ctx->gte_data[n & 31]; }
WEAK u32 psx_gte_read_control(CpuContext* ctx, u32 n) { return ctx->gte_ctrl[n & 31]; }
WEAK void psx_gte_write_data(CpuContext* ctx, u32 n, u32 value) { ctx->gte_data[n & 31] = value; }
WEAK void psx_gte_write_control(CpuContext* ctx, u32 n, u32 value) { ctx->gte_ctrl[n & 31] = value; }
WEAK void gte_sync_derived_regs(CpuContext*) {}
WEAK i32 pgxp_active;
WEAK void pgxp_cpu_load(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cpu_store(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cpu_alu(CpuContext*, u32, u32, u32, u32) {}
WEAK void pgxp_cpu_hilo(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cop2_transfer(CpuContext*, u32, u32, u32) {}
WEAK i32 pgxp_enabled, pgxp_suspend_depth;
WEAK u32 pgxp_generation = 1;
WEAK PrecisionRecord* pgxp_record_for_address(u32) { return nullptr; }
WEAK int pgxp_set_enabled(int) { return 0; }
WEAK int pgxp_vertex_cache_enabled() { return 0; }
WEAK void pgxp_set_perspective_records(int) {}
WEAK int pgxp_vertex_lookup(u32, u32, int, int, i32*, i32*, u16*) { return 0; }
WEAK int pgxp_vertex_lookup_keep_stats(u32, u32, int, int, i32*, i32*, u16*) { return 0; }
WEAK int pgxp_word_lookup(u32, u32, i32*, i32*, u16*) { return 0; }

// Code guards, precise slices and sites: everything is interpreted.
WEAK u32 code_page_generation = 1;
WEAK void code_guards_note_store(u32, u32, u32) {}
WEAK int psx_ram_code_dirty(u32) { return 1; }
WEAK int psx_ram_code_clean(u32) { return 0; }
WEAK int psx_kernel_function_blessed(u32) { return 0; }
WEAK int native_code_pristine(const GameCodeRange*, u32) { return 0; }
WEAK void reset_code_guards() {}
WEAK i32 precise_slice_enabled, precise_slice_active;
WEAK i32 shadow_state, shadow_replay_active;
WEAK u32 shadow_tape_io(int, u32, u32, u32 value) { return value; }
WEAK void shadow_record_abort() {}
WEAK void shadow_segment_enter(u32) {}
WEAK void shadow_segment_leave(u32) {}
WEAK u32 overlay_region_floor = 0x98000, text_image_lo = 0x10000;
WEAK ActiveBiosImage psx_bios_image;
WEAK const GeneratedBiosModule* current_bios_backend;
WEAK void psx_bios_call(CpuContext*, u32) {}
WEAK void psx_bios_call_until(CpuContext*, u32, u32) {}
WEAK i32 interpreter_sites_on;
WEAK void site_clamp_register(CpuContext*, u32, u32) {}
WEAK int site_anchor(CpuContext*, u32, u32) { return 0; }
WEAK int site_branch(CpuContext*, u32, u32, int condition) { return condition; }
WEAK u32 site_result(CpuContext*, u32, u32, u32 plain) { return plain; }
WEAK u32 site_loaded_value(u32, u32, u32 value) { return value; }
WEAK u32 site_stored_value(u32, u32, u32 value) { return value; }
WEAK u32 game_entry_reached_flag;
WEAK u64 segment_miss_total() { return 0; }
WEAK u32 segment_miss_unique() { return 0; }
WEAK u32 segment_miss_top(u32*, u32*, u64*, u32*, u32) { return 0; }

// What dispatch and interrupt poll use of tracks still at work.
WEAK void gpu_clear_present_request() {}
WEAK void gpu_clear_present_guard() {}
WEAK int text_image_installed() { return 0; }
WEAK void mark_code_pages_written(u32, u32) {}
WEAK void shadow_mark() {}
WEAK void segment_miss_check(u32, int (*)(u32), u32, u32, u32) {}
WEAK void game_entry_check(CpuContext*, u32) {}
WEAK void psx_function_entry_hook(CpuContext*, u32) {}
